import { isVideoPath, type BackgroundEffect } from "../background.ts";
import type { ModelTier } from "../app/settings.ts";
import type { VideoDefaults, VideoSettings } from "../media/video-models.ts";

export const STORYBOARD_SOURCES = ["component", "image", "footage", "generated-video"] as const;
/** What a scene's picture is made of. */
export type StoryboardSource = (typeof STORYBOARD_SOURCES)[number];

export const STORYBOARD_ASSET_KINDS = [
  "image",
  "video",
  "generated-video",
  "music",
  "sound",
  "component",
  "reference",
] as const;
/** "video" is footage to import, "component" is built in the workspace, "reference" is a file that exists already. */
export type MediaItemKind = (typeof STORYBOARD_ASSET_KINDS)[number];

export interface Storyboard {
  scenes: Scene[];
  /** Media for the whole video, such as a music bed. */
  media?: MediaItem[];
  /** References of the brief that media items were made from. */
  importedReferences?: string[];
  /** The AI video model of clips that choose none. */
  videoDefaults?: VideoDefaults;
  /** Footage path → the effect on its background. */
  backgrounds?: Record<string, BackgroundEffect>;
}

/** One spoken beat and idea. Each section of the script belongs to one scene, in order. */
export interface Scene {
  id: string;
  title: string;
  sectionIds: string[];
  /** The one idea that the scene lands. */
  keyPoint: string;
  /** What the viewer sees. */
  visual: string;
  onScreenText: string;
  /** Workspace paths of the components planned for it. */
  components: string[];
  /** Absent when components draw it. */
  sources?: StoryboardSource[];
  assets?: MediaItem[];
  notes?: string;
  /** Workspace path of the storyboard frame. */
  image?: string;
  /** The prompt that the frame was made from. */
  imagePrompt?: string;
  /**
   * "typed" for a prompt that a person has typed, which holds until they empty it. Else it names the plan for which a
   * note has changed the prompt: with another brief, narration or scene that one holds no more. Empty for a prompt of
   * the app's own, which is always written anew.
   */
  imagePlan?: string;
}

/** What making a scene's frame changes in it. */
export type SceneFrame = Required<Pick<Scene, "image" | "imagePrompt" | "imagePlan">>;

/** A picture, clip, sound or component that a video needs, made or still to make. */
export interface MediaItem {
  id: string;
  kind: MediaItemKind;
  title: string;
  /** What to make, or how the file is used. */
  detail: string;
  /** Workspace path, once the file exists. */
  path?: string;
  /** The section that it is timed to. */
  sectionId?: string;
  /** The prompt last sent to the generator. */
  prompt?: string;
  generatedAt?: string;
  /** Taken over from the brief's references, or added by the user from files. */
  origin?: "brief" | "added";
  /** Older form of `video.model`. */
  tier?: ModelTier;
  video?: VideoSettings;
  generation?: VideoGeneration;
}

/** The board with an item's new file. */
export interface GeneratedBoard extends Storyboard {
  /** The item's earlier file, while the film still shows that one. Not stored. */
  stillShown?: string;
}

/** How an AI clip was made. */
export interface VideoGeneration {
  model: string;
  resolution: string;
  /** Seconds. */
  duration: number;
  mode: string;
  /** A label for each input that was used. */
  inputs: string[];
  /** What was asked for and not used, and why. */
  warnings?: string[];
  at: string;
}

/** Where a media item stands: in a scene, counted from 1, or on the board itself. */
export interface MediaPlace {
  asset: MediaItem;
  scene: Scene | null;
  sceneNumber: number | null;
}

const GENERATED_KINDS: ReadonlySet<MediaItemKind> = new Set(["image", "generated-video", "music", "sound"]);

/** Whether the app can make such an item itself. */
export const canGenerate = (kind: MediaItemKind) => GENERATED_KINDS.has(kind);

export type MediaStatus = "build" | "ready" | "generate" | "import";

/** What is left to do for an item. `exists` tells whether a workspace path has a file. */
export function mediaStatus(
  item: Pick<MediaItem, "kind" | "path">,
  exists: (path: string) => boolean,
): MediaStatus {
  if (item.kind === "component") return "build";
  if (item.path && exists(item.path)) return "ready";
  return canGenerate(item.kind) ? "generate" : "import";
}

export const newMediaItemId = () => crypto.randomUUID().slice(0, 8);

/** Every media item: the board's own first, then scene by scene. */
export function mediaItems(board: Storyboard): MediaPlace[] {
  return [
    ...(board.media ?? []).map((asset) => ({ asset, scene: null, sceneNumber: null })),
    ...board.scenes.flatMap((scene, index) =>
      (scene.assets ?? []).map((asset) => ({ asset, scene, sceneNumber: index + 1 })),
    ),
  ];
}

export const findMedia = (board: Storyboard, id: string): MediaPlace | null =>
  mediaItems(board).find(({ asset }) => asset.id === id) ?? null;

/** The ids of the clips that an item continues or matches. */
export function videoSources(item: MediaItem | undefined): string[] {
  if (item?.kind !== "generated-video") return [];
  return [item.video?.continuesFrom, item.video?.similarTo].filter(
    (id): id is string => Boolean(id) && id !== item.id,
  );
}

/** The board with the patch laid over every item of that id. The given board stays as it is. */
export function patchMedia(board: Storyboard, id: string, patch: Partial<MediaItem>): Storyboard {
  const patched = (items: MediaItem[]) =>
    items.map((item) => (item.id === id ? { ...item, ...patch } : item));
  return {
    ...board,
    ...(board.media && { media: patched(board.media) }),
    scenes: board.scenes.map((scene) => (scene.assets ? { ...scene, assets: patched(scene.assets) } : scene)),
  };
}

/**
 * The board once footage was replaced: the new file has the background that was set for the earlier one, unless it has
 * its own. The film may still show the earlier file, so that one keeps its own too.
 */
export function withReplacedFootage(
  board: Storyboard,
  { from, to }: { from: string | undefined; to: string },
): Storyboard {
  const { backgrounds = {} } = board;
  const effect = backgrounds[from ?? ""];
  if (!effect || backgrounds[to] || !isVideoPath(to)) return board;
  return { ...board, backgrounds: { ...backgrounds, [to]: effect } };
}

/** The changed board, without links to the clips that the change has removed. */
export function unlinkRemoved(before: Storyboard, board: Storyboard): Storyboard {
  const isRemoved = (id: string) => findMedia(before, id) !== null && findMedia(board, id) === null;
  const unlessRemoved = (id: string | undefined) => (id && isRemoved(id) ? undefined : id);
  return mediaItems(board).reduce((now, { asset }) => {
    if (!videoSources(asset).some(isRemoved)) return now;
    const { continuesFrom, similarTo } = asset.video!;
    const links = { continuesFrom: unlessRemoved(continuesFrom), similarTo: unlessRemoved(similarTo) };
    return patchMedia(now, asset.id, { video: { ...asset.video, ...links } });
  }, board);
}

/** Small letters and digits only, so that names compare whatever their case, blanks and signs. */
const squash = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, "");

/** The component file that an item stands for, told by its path or else by its title. */
export function componentFileFor({
  asset,
  scene,
  componentPaths,
}: {
  asset: Pick<MediaItem, "kind" | "path" | "title" | "detail">;
  scene: Pick<Scene, "components"> | null;
  componentPaths: readonly string[];
}): string | null {
  if (asset.kind !== "component") return null;
  if (asset.path && /\.[tj]sx$/.test(asset.path)) return asset.path;

  const wanted = squash(asset.title) || squash(asset.detail);
  const longestMatch = (paths: readonly string[]) => {
    let best = { path: null as string | null, length: 0 };
    for (const path of paths) {
      const name = squash(path.slice(path.lastIndexOf("/") + 1).replace(/\.[tj]sx$/, ""));
      if (name.length > best.length && wanted.includes(name)) best = { path, length: name.length };
    }
    return best.path;
  };
  const planned = (scene?.components ?? []).filter((path) => componentPaths.includes(path));
  return longestMatch(planned) ?? longestMatch(componentPaths);
}
