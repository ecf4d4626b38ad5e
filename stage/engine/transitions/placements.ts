import type { Clip } from "../../../src/shared/schema/manifest.ts";
import { trackClipPlacements } from "../../../src/shared/schema/placements.ts";

/** A clip of a track, with the frame at which it starts, counted from the track's start. */
export interface Placement {
  clip: Clip;
  from: number;
  durationInFrames: number;
}

/** Lays one track's clips out, each after the one before and its own gap. */
export function computeClipPlacements(clips: Clip[]): Placement[] {
  return trackClipPlacements({ tracks: [{ id: "", clips }] }).map(({ clip, from, durationInFrames }) => ({
    clip,
    from,
    durationInFrames,
  }));
}

export const computeScenePlacements = computeClipPlacements;
