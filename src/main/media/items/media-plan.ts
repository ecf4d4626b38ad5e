/** How items and their files get onto a storyboard. Nothing waits between reading a document and saving it. */
import path from "node:path";
import { toMilliseconds } from "../../../shared/base/times.ts";
import type { VideoSettings } from "../../../shared/media/video-models.ts";
import { assetKind, type AssetEntry, type AssetKind } from "../../../shared/workspace/files.ts";
import type { Script } from "../../../shared/workspace/script.ts";
import { requireSection } from "../../../shared/workspace/script.ts";
import {
  mediaItems,
  newMediaItemId,
  patchMedia,
  type GeneratedBoard,
  type MediaItem,
  type MediaItemKind,
  type Storyboard,
  withReplacedFootage,
} from "../../../shared/workspace/storyboard.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import { probeDurationSeconds } from "../../render/ffmpeg/index.ts";
import { resolveInside, writeUnasked, type Workspace } from "../../workspace/index.ts";
import { isShown } from "../generated-files.ts";
import { itemOn, sceneOn } from "../places.ts";
import { noteOrigin } from "../sounds.ts";

export interface InVideo {
  workspace: Workspace;
  slug: string;
}

const KIND_FOR_FILE: Readonly<Record<AssetKind, MediaItemKind>> = {
  image: "image",
  video: "video",
  audio: "sound",
  other: "reference",
};

const itemFor = (file: AssetEntry, origin: "brief" | "added", detail: string): MediaItem => ({
  id: newMediaItemId(),
  kind: KIND_FOR_FILE[file.assetKind],
  title: path.parse(file.name).name,
  detail,
  path: file.path,
  origin,
});

/** Makes items of the brief's new references. One whose item was removed never returns. */
export function syncBriefMedia({ workspace, slug }: InVideo): Storyboard {
  const board = workspace.getStoryboard(slug);
  const imported = board.importedReferences ?? [];
  const known = new Set([...imported, ...mediaItems(board).map(({ asset }) => asset.path)]);
  const fresh = workspace
    .listReferences(slug)
    .filter((file) => file.assetKind !== "other" && !known.has(file.path));
  if (fresh.length === 0) return board;
  const filled = {
    ...board,
    media: [...(board.media ?? []), ...fresh.map((file) => itemFor(file, "brief", "Attached to the brief."))],
    importedReferences: [...imported, ...fresh.map((file) => file.path)],
  };
  writeUnasked(workspace, videoPaths(slug).storyboard, () => workspace.saveStoryboard(slug, filled));
  return filled;
}

/** Appends items to a scene, or without one to the whole video. */
export function addMediaItems({
  sceneId,
  items,
  ...video
}: InVideo & { sceneId?: string | null; items: readonly MediaItem[] }): Storyboard {
  const board = video.workspace.getStoryboard(video.slug);
  const scene = sceneId ? sceneOn(board, sceneId) : null;
  if (items.length === 0) return board;
  if (scene) scene.assets = [...(scene.assets ?? []), ...items];
  else board.media = [...(board.media ?? []), ...items];
  return save(video, board);
}

/** Copies outside files into the workspace, with an item for each. */
export async function addMediaFiles({
  sources,
  ...place
}: InVideo & { sceneId?: string | null; sources: string[] }): Promise<Storyboard> {
  const files = await place.workspace.importMedia(sources);
  return addMediaItems({ ...place, items: files.map((file) => itemFor(file, "added", "")) });
}

/** Copies an outside file in and makes it an item's file. */
export async function attachMediaFile({
  assetId,
  source,
  ...video
}: InVideo & { assetId: string; source: string }): Promise<GeneratedBoard> {
  const [file] = await video.workspace.importMedia([source]);
  if (!file) throw new Error("Choose a photo, image, audio file, or video.");
  const board = video.workspace.getStoryboard(video.slug);
  const { path: previous } = itemOn(board, assetId).asset;
  const attached = patchMedia(board, assetId, { path: file.path, generatedAt: undefined });
  const saved = save(video, withReplacedFootage(attached, { from: previous, to: file.path }));
  const isStillShown = previous && isShown(video.workspace, video.slug, previous);
  return { ...saved, ...(isStillShown && { stillShown: previous }) };
}

/** Copies a recording in and makes it a section's narration, with its own length and no timings yet. */
export async function attachNarrationFile({
  workspace,
  slug,
  sectionId,
  source,
}: InVideo & { sectionId: string; source: string }): Promise<Script> {
  if (assetKind(source) !== "audio") throw new Error("Choose an audio file.");
  const [file] = await workspace.importMedia([source]);
  const seconds = await probeDurationSeconds(resolveInside(workspace.root, file!.path));
  const script = workspace.getScript(slug);
  const section = requireSection(script, sectionId);
  section.audio = file!.path;
  section.durationSeconds = seconds ? toMilliseconds(seconds) : undefined;
  delete section.alignment;
  delete section.transcript;
  delete section.spoken;
  workspace.saveScript(slug, script);
  const words = { text: section.text, start: 0, end: seconds ?? 0 };
  noteOrigin(workspace.root, file!.path, { section: { video: slug, id: sectionId, words } });
  return script;
}

/** Merges settings into generated-video items; a key without a value clears that setting. */
export function setVideoSettings({
  assetIds,
  settings,
  ...video
}: InVideo & { assetIds: readonly string[]; settings: VideoSettings }): Storyboard {
  const board = video.workspace.getStoryboard(video.slug);
  for (const { asset } of mediaItems(board)) {
    if (asset.kind !== "generated-video" || !assetIds.includes(asset.id)) continue;
    const merged = Object.entries({ ...asset.video, ...settings }).filter(([, value]) => value !== undefined);
    if (merged.length > 0) asset.video = Object.fromEntries(merged);
    else delete asset.video;
    if ("model" in settings) delete asset.tier;
  }
  return save(video, board);
}

function save({ workspace, slug }: InVideo, board: Storyboard): Storyboard {
  workspace.saveStoryboard(slug, board);
  return board;
}
