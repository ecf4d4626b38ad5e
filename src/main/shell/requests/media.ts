import type { FileFilter, PageRequest } from "../../../platform/contract.ts";
import { AUDIO } from "../../../shared/workspace/files.ts";
import type { Storyboard } from "../../../shared/workspace/storyboard.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import {
  addMediaFiles,
  addMediaItems,
  attachMediaFile,
  attachNarrationFile,
  generateMedia,
  syncBriefMedia,
} from "../../media/index.ts";
import { detachTake } from "../../narration/index.ts";
import type { Workspace } from "../../workspace/index.ts";
import { send } from "../events.ts";
import type { Shell } from "../shell.ts";
import { existingFiles, extensions, MEDIA_FILTER } from "./files.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

const IMAGES: FileFilter = { name: "Images", extensions: ["png", "jpg", "jpeg", "webp"] };
const CLIPS: FileFilter = { name: "Video", extensions: ["mp4", "mov", "m4v", "webm"] };
const IMAGES_AND_CLIPS: FileFilter = {
  name: "Images and video",
  extensions: [...IMAGES.extensions, ...CLIPS.extensions],
};

export function mediaRequests({
  desktop,
  narrationWindows,
  workspaces,
}: Shell): Handlers<ChannelsOf<"media">> {
  const choose = async (request: PageRequest, title: string, filter: FileFilter, multiple = false) =>
    (await desktop.dialogs.open({
      parent: request.window,
      kind: "files",
      multiple,
      title,
      filters: [filter],
    })) ?? [];

  /** Makes a change to a video's storyboard, and tells the page of it. */
  async function changeStoryboard<Board extends Storyboard>(
    request: PageRequest,
    slug: string,
    change: (video: { workspace: Workspace; slug: string }) => Board | Promise<Board>,
  ): Promise<Board> {
    const board = await change({ workspace: workspaces.requireWorkspace(request), slug });
    send(request.window, "workspace:changed", { paths: [videoPaths(slug).storyboard], source: "user" });
    return board;
  }

  return {
    "media:load": (request, slug) =>
      syncBriefMedia({ workspace: workspaces.requireWorkspace(request), slug }),

    "media:generate": (request, slug, assetId, note) =>
      changeStoryboard(request, slug, (video) => generateMedia({ ...video, assetId, note })),

    "media:create": (request, slug, sceneId, item) =>
      changeStoryboard(request, slug, (video) => addMediaItems({ ...video, sceneId, items: [item] })),

    "media:addFiles": async (request, slug, sceneId) => {
      const sources = await choose(request, "Add media", MEDIA_FILTER, true);
      if (sources.length === 0) return null;
      return changeStoryboard(request, slug, (video) => addMediaFiles({ ...video, sceneId, sources }));
    },

    "media:addPaths": (request, slug, sceneId, paths) =>
      changeStoryboard(request, slug, (video) =>
        addMediaFiles({ ...video, sceneId, sources: existingFiles(paths) }),
      ),

    "media:attachFile": async (request, slug, assetId) => {
      const [source] = await choose(request, "Choose a file", MEDIA_FILTER);
      if (!source) return null;
      return changeStoryboard(request, slug, (video) => attachMediaFile({ ...video, assetId, source }));
    },

    "media:pickVideoInputs": async (request, kind, multiple) => {
      const workspace = workspaces.requireWorkspace(request);
      const title = kind === "video" ? "Choose a motion clip" : "Choose reference images or clips";
      const filter = kind === "video" ? CLIPS : kind === "image" ? IMAGES : IMAGES_AND_CLIPS;
      const imported = await workspace.importMedia(await choose(request, title, filter, multiple === true));
      return imported.map(({ path }) => path);
    },

    "media:attachNarration": async (request, slug, sectionId) => {
      const workspace = workspaces.requireWorkspace(request);
      const [source] = await choose(request, "Choose a recording", {
        name: "Audio",
        extensions: extensions(AUDIO),
      });
      if (!source) return null;
      const script = await attachNarrationFile({ workspace, slug, sectionId, source });
      detachTake(workspace, slug, sectionId);
      narrationWindows.notifyNarration(request, slug, [videoPaths(slug).script]);
      return script;
    },
  };
}
