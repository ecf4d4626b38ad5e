import type { VideoSettings } from "../../../shared/media/video-models.ts";
import type { MediaItem, Scene } from "../../../shared/workspace/storyboard.ts";

export const scene = (id: string, fields: Partial<Scene> = {}): Scene => ({
  id,
  title: `Scene ${id}`,
  sectionIds: [],
  keyPoint: "",
  visual: "",
  onScreenText: "",
  components: [],
  ...fields,
});

export const item = (id: string, kind: MediaItem["kind"], fields: Partial<MediaItem> = {}): MediaItem => ({
  id,
  kind,
  title: id.toUpperCase(),
  detail: "",
  ...fields,
});

export const clip = (id: string, video: VideoSettings = {}, fields: Partial<MediaItem> = {}): MediaItem =>
  item(id, "generated-video", { video, ...fields });
