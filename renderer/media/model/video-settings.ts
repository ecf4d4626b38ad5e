/** What can be chosen for an AI clip. Its model decides which settings show; the others keep their values. */
import {
  DEFAULT_VIDEO_MODEL,
  normaliseVideoSettings,
  videoModel,
  videoResolution,
  type VideoModel,
  type VideoSettings,
} from "../../../src/shared/media/video-models.ts";
import { mediaItems, type MediaPlace, type Storyboard } from "../../../src/shared/workspace/storyboard.ts";

/** The files that the models take as inputs. */
export const IMAGE = /\.(png|jpe?g|webp|bmp)$/i;
const VIDEO = /\.(mp4|mov|m4v|webm)$/i;

/** Where a clip stands. A new one has no id yet. */
export interface ClipPlace {
  board: Storyboard;
  itemId?: string;
  sceneId: string | null;
}

/** The fields of one clip; those that its model has no use for are absent. */
export interface VideoFields {
  model: VideoModel;
  /** The model of a clip that chooses none. */
  fallback: VideoModel;
  autoResolution: string;
  lengths?: readonly number[];
  references?: ReferenceField;
  /** The video's files that can be the motion clip. */
  motionClips?: string[];
  continuesFrom?: MediaPlace[];
  similarTo?: MediaPlace[];
  hasEndFrame: boolean;
  /** How the clip will be made. */
  sentence: string;
}

export interface ReferenceField {
  label: string;
  addLabel: string;
  limit: number;
  takesClips: boolean;
  /** The video's files that fit and aren't chosen yet. */
  offered: string[];
  note?: string;
}

export function videoFields({ board, itemId, sceneId }: ClipPlace, value: VideoSettings): VideoFields {
  const fallback = videoModel(board.videoDefaults?.model) ?? videoModel(DEFAULT_VIDEO_MODEL)!;
  const model = videoModel(value.model) ?? fallback;
  const { caps } = model;
  const items = mediaItems(board);
  const files = [...new Set(items.flatMap(({ asset }) => asset.path || []))];
  const clips = items.filter(({ asset }) => asset.kind === "generated-video" && asset.id !== itemId);
  const isLinkable = clips.length > 0 || value.continuesFrom || value.similarTo;
  const links = !caps.motion && isLinkable ? clips : undefined;
  const index = board.scenes.findIndex(({ id }) => id === sceneId);
  const titleOf = (id: string) => clips.find(({ asset }) => asset.id === id)?.asset.title;
  return {
    model,
    fallback,
    autoResolution: videoResolution(model, value.model ? undefined : board.videoDefaults?.resolution).id,
    lengths: caps.motion ? undefined : model.durations,
    references: referenceField(model, value.references ?? [], files),
    motionClips: caps.motion ? files.filter((path) => VIDEO.test(path)) : undefined,
    continuesFrom: caps.firstFrame ? links : undefined,
    similarTo: links,
    hasEndFrame: caps.lastFrame && index >= 0 && !!board.scenes[index + 1]?.image,
    sentence: describeMode(model, value, !!board.scenes[index]?.image, titleOf),
  };
}

function referenceField({ caps }: VideoModel, chosen: string[], files: string[]): ReferenceField | undefined {
  if (!caps.motion && caps.imageRefs === 0) return undefined;
  const limit = caps.motion ? 1 : caps.totalRefs;
  const takesClips = !caps.motion && caps.videoRefs > 0;
  const fits = (path: string) => IMAGE.test(path) || (takesClips && VIDEO.test(path));
  const names =
    caps.refSyntax === "character" && chosen.map((_, index) => `character${index + 1}`).join(", ");
  return {
    label: caps.motion
      ? "Character image"
      : `References (up to ${limit}, ${takesClips ? "images or clips" : "images"})`,
    addLabel: caps.motion ? "Choose character" : "Add reference",
    limit,
    takesClips,
    offered: files.filter((path) => fits(path) && !chosen.includes(path)),
    note: names ? `In the description, call them ${names}, in this order.` : undefined,
  };
}

function describeMode(
  { caps, group }: VideoModel,
  { continuesFrom, references, similarTo }: VideoSettings,
  hasFrame: boolean,
  titleOf: (id: string) => string | undefined,
): string {
  if (caps.motion) return "Copies the motion clip's movement onto the character.";
  if (continuesFrom && caps.firstFrame) {
    return `Starts on the last frame of ${titleOf(continuesFrom) || "the linked clip"}.`;
  }
  if (group === "reference" || (caps.imageRefs > 0 && (references?.length || similarTo))) {
    return "Keeps the references consistent in a new shot.";
  }
  return hasFrame && caps.firstFrame
    ? "Animates the scene's storyboard frame."
    : "Made from the description.";
}

/** Lays a change over the settings, and leaves out what is then unset. */
export const mergeSettings = (value: VideoSettings, change: VideoSettings): VideoSettings =>
  normaliseVideoSettings({ ...value, ...change }) ?? {};

/** Null follows the video's default. The length stays if the new model makes it. */
export function chooseModel(value: VideoSettings, id: string | null, fallback: VideoModel): VideoSettings {
  const { caps, durations } = videoModel(id ?? undefined) ?? fallback;
  const duration = caps.motion ? undefined : durations.find((seconds) => seconds === value.duration);
  return mergeSettings(value, { model: id ?? undefined, resolution: undefined, duration });
}

export const addReferences = (value: VideoSettings, paths: readonly string[], limit: number) =>
  mergeSettings(value, { references: [...new Set([...(value.references ?? []), ...paths])].slice(0, limit) });
