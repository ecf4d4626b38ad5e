import { isComponentClip, isSceneClip } from "./manifest.ts";
import type { Clip, SceneClip, Track, VideoManifest } from "./manifest.ts";

/** A clip laid out in time. */
export interface ClipPlacement {
  /** The track that holds the clip directly. */
  trackId: string;
  clip: Clip;
  /** The same clip, by the name that older callers read. */
  scene: Clip;
  from: number;
  durationInFrames: number;
  /** The scenes around the clip, outermost first. */
  ancestors: SceneClip[];
}

export function trackDurationInFrames({ track }: { track: Track }): number {
  return track.clips.reduce((sum, clip) => sum + (clip.gapBeforeFrames ?? 0) + clip.durationInFrames, 0);
}

const longestTrack = (tracks: Track[]) =>
  tracks.reduce((longest, track) => Math.max(longest, trackDurationInFrames({ track })), 0);

/** How long a scene's content is; the scene itself may be cut shorter. */
export const sceneIntrinsicDurationInFrames = ({ scene }: { scene: SceneClip }) => longestTrack(scene.tracks);

/** A scene counts with its own length, whatever is in it. */
export const totalDurationInFrames = (manifest: VideoManifest) => longestTrack(manifest.tracks);

/**
 * Every clip at every depth, with `from` counted in the whole video. Track by track, each scene followed by
 * all that it holds; so the list isn't sorted by time. What a scene holds is not cut at the scene's end.
 */
function allClipPlacements({
  tracks,
  parentFrom = 0,
  ancestors = [],
}: {
  tracks: Track[];
  parentFrom?: number;
  ancestors?: SceneClip[];
}): ClipPlacement[] {
  const placements: ClipPlacement[] = [];
  place(tracks, parentFrom, ancestors, true, placements);
  return placements;
}

function place(
  tracks: Track[],
  parentFrom: number,
  ancestors: SceneClip[],
  enterScenes: boolean,
  placements: ClipPlacement[],
): void {
  for (const track of tracks) {
    let from = parentFrom;
    for (const clip of track.clips) {
      from += clip.gapBeforeFrames ?? 0;
      const { durationInFrames } = clip;
      placements.push({ trackId: track.id, clip, scene: clip, from, durationInFrames, ancestors });
      if (enterScenes && isSceneClip(clip)) place(clip.tracks, from, [...ancestors, clip], true, placements);
      from += durationInFrames;
    }
  }
}

export const allClipPlacementsFromManifest = (manifest: VideoManifest) =>
  allClipPlacements({ tracks: manifest.tracks });

/** Only the clips that lie on the given tracks themselves, with `from` counted from the tracks' frame 0. */
export function trackClipPlacements({
  tracks,
  ancestors = [],
}: {
  tracks: Track[];
  ancestors?: SceneClip[];
}): ClipPlacement[] {
  const placements: ClipPlacement[] = [];
  place(tracks, 0, ancestors, false, placements);
  return placements;
}

export const clipPlacements = (manifest: VideoManifest) => trackClipPlacements({ tracks: manifest.tracks });

/** Visits every clip at every depth, a scene before what it holds. */
export function walkClips({
  tracks,
  ancestors = [],
  visit,
}: {
  tracks: Track[];
  ancestors?: SceneClip[];
  visit: (entry: { clip: Clip; trackId: string; ancestors: SceneClip[] }) => void;
}): void {
  for (const track of tracks) {
    for (const clip of track.clips) {
      visit({ clip, trackId: track.id, ancestors });
      if (isSceneClip(clip)) walkClips({ tracks: clip.tracks, ancestors: [...ancestors, clip], visit });
    }
  }
}

/** The clips that lie on the video's own tracks. */
export const listClips = (manifest: VideoManifest): Clip[] => manifest.tracks.flatMap((track) => track.clips);

export function listAllClips(manifest: VideoManifest): Clip[] {
  const clips: Clip[] = [];
  walkClips({ tracks: manifest.tracks, visit: ({ clip }) => clips.push(clip) });
  return clips;
}

/**
 * The props that a clip's component gets: those of the scenes around it from the outermost in, then its own,
 * then the override. A later key replaces an earlier one whole.
 */
export function mergeClipProps({
  ancestors,
  clip,
  override,
}: {
  ancestors: SceneClip[];
  clip: Clip;
  override?: Record<string, unknown>;
}): Record<string, unknown> {
  const inherited = ancestors.reduce<Record<string, unknown>>(
    (props, scene) => ({ ...props, ...scene.props }),
    {},
  );
  return { ...inherited, ...clip.props, ...override };
}

/** The frame of the whole video at which a view begins: a clip alone and a scene that was stepped into start at 0. */
export function viewStart(
  manifest: VideoManifest,
  view: { isolatedClipId: string | null; focusStack: readonly string[] },
): number {
  const shownId = view.isolatedClipId ?? view.focusStack.at(-1);
  return allClipPlacementsFromManifest(manifest).find(({ clip }) => clip.id === shownId)?.from ?? 0;
}

/** How many frames a view shows: of one clip alone, of the scene stepped into, or of the whole video. */
export function viewDuration(
  manifest: VideoManifest | null | undefined,
  view: { isolatedClipId: string | null; focusStack: string[] },
): number {
  if (!manifest) return 1;
  const clips = listAllClips(manifest);
  const isolated = clips.find((clip) => clip.id === view.isolatedClipId && isComponentClip(clip));
  const focusId = view.focusStack.at(-1);
  const shown = isolated ?? clips.find((clip) => clip.id === focusId && isSceneClip(clip));
  return shown ? shown.durationInFrames : Math.max(1, totalDurationInFrames(manifest));
}
