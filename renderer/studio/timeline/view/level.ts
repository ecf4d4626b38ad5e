import { clamp } from "../../../../src/shared/base/numbers.ts";
import type { Track } from "../../../../src/shared/schema/browser.ts";
import { trackPlacements } from "../../../../src/shared/timeline/index.ts";

/** What one drawing of the timeline shows: the video's own tracks, those of a scene, or one clip. */
export interface Level {
  /** Names the video, the scene and the isolated clip. */
  key: string;
  durationInFrames: number;
  fps: number;
  tracks: readonly Track[];
  /** The frame of the tracks that stands at 0. */
  origin: number;
  /** Scenes stepped into, and one more while a clip is isolated. */
  depth: number;
  /** The isolated clip, or else the scene that was stepped into. */
  openedClipId: string | null;
  /** A clip is being dragged: the scale stays, whatever becomes of the length. */
  isDragging: boolean;
}

const placementOf = (tracks: readonly Track[], clipId: string | null) =>
  clipId === null
    ? undefined
    : tracks.flatMap((track) => trackPlacements({ track })).find(({ sceneId }) => sceneId === clipId);

/** An isolated clip begins at frame 0 of the ruler. */
export const focusOriginFrame = (tracks: readonly Track[], isolatedClipId: string | null) =>
  placementOf(tracks, isolatedClipId)?.from ?? 0;

/** Where a clip lies on the level around it, in shares of that level. */
export interface Intro {
  start: number;
  end: number;
}

/** Where the clip that was just entered or left lies on the outer of the two levels. */
export function scopeIntro(before: Level, now: Level): Intro | null {
  if (before.depth === now.depth) return null;
  const [outer, inner] = now.depth > before.depth ? [before, now] : [now, before];
  const clip = placementOf(outer.tracks, inner.openedClipId);
  if (!clip) return null;
  const share = (frame: number) => (frame - outer.origin) / Math.max(1, outer.durationInFrames);
  const start = clamp(share(clip.from), 0, 1);
  return { start, end: clamp(share(clip.from + clip.durationInFrames), start, 1) };
}
