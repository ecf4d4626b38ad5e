import type { Clip, Track } from "../schema/manifest.ts";
import { trackClipPlacements } from "../schema/placements.ts";

/** A clip and where it lies on its track, in frames. */
export interface TrackPlacement {
  sceneId: string;
  scene: Clip;
  from: number;
  durationInFrames: number;
}

/** The frame at which a clip is wanted. */
export interface PlacementTarget {
  sceneId: string;
  from: number;
}

/** Frames from which a dragged clip jumps to a target. */
const DEFAULT_SNAP_THRESHOLD = 6;

export const trackPlacements = ({ track }: { track: Track }): TrackPlacement[] =>
  trackClipPlacements({ tracks: [track] }).map(({ clip, from, durationInFrames }) => ({
    sceneId: clip.id,
    scene: clip,
    from,
    durationInFrames,
  }));

/** Where a dragged clip may snap, the most wanted first: the start, the playhead, then the other clips' edges. */
function snapTargetsFromClips({
  clips,
  excludeSceneId,
  playheadFrame,
}: {
  clips: readonly TrackPlacement[];
  excludeSceneId: string;
  playheadFrame?: number;
}): number[] {
  const playhead = playheadFrame === undefined ? [] : [Math.max(0, playheadFrame)];
  const edges = clips
    .filter(({ sceneId }) => sceneId !== excludeSceneId)
    .flatMap(({ from, durationInFrames }) => [from, from + durationInFrames]);
  return [...new Set([0, ...playhead, ...edges])];
}

/** The nearest target within the threshold, else the frame itself. Of equally near ones the first wins. */
function snapFrame({
  frame,
  targets,
  threshold = DEFAULT_SNAP_THRESHOLD,
}: {
  frame: number;
  targets: readonly number[];
  threshold?: number;
}): number {
  const near = targets.filter((target) => Math.abs(target - frame) <= threshold);
  return nearest(near, frame) ?? frame;
}

function nearest(frames: readonly number[], wanted: number): number | undefined {
  const distance = (frame: number) => Math.abs(frame - wanted);
  return frames.reduce<number | undefined>(
    (best, frame) => (best === undefined || distance(frame) < distance(best) ? frame : best),
    undefined,
  );
}

const toStartFrame = (frame: number) => Math.max(0, Math.round(frame));

/** Where a dragged clip starts. Only starts snap, never ends. */
export function snapStartFrame({
  frame,
  clips,
  excludeSceneId,
  playheadFrame,
  snap = true,
}: {
  frame: number;
  clips: readonly TrackPlacement[];
  excludeSceneId: string;
  playheadFrame?: number;
  snap?: boolean;
}): number {
  const start = toStartFrame(frame);
  if (!snap) return start;
  return snapFrame({ frame: start, targets: snapTargetsFromClips({ clips, excludeSceneId, playheadFrame }) });
}

/** Ends are the first frame after: a clip may start on the frame where another ends. */
const intervalsOverlap = (frames: { aStart: number; aEnd: number; bStart: number; bEnd: number }) =>
  frames.aStart < frames.bEnd && frames.aEnd > frames.bStart;

function canPlaceClip({
  clips,
  sceneId,
  from,
  durationInFrames,
}: {
  clips: readonly TrackPlacement[];
  sceneId: string;
  from: number;
  durationInFrames: number;
}): boolean {
  const [aStart, aEnd] = [from, from + durationInFrames];
  return clips.every(
    (other) =>
      other.sceneId === sceneId ||
      !intervalsOverlap({ aStart, aEnd, bStart: other.from, bEnd: other.from + other.durationInFrames }),
  );
}

/** The start nearest to the wanted one at which the clip overlaps no other; where there is none, one that does. */
export function nearestValidStart({
  clips,
  sceneId,
  desiredFrom,
  durationInFrames,
  latest = Infinity,
}: {
  clips: readonly TrackPlacement[];
  sceneId: string;
  desiredFrom: number;
  durationInFrames: number;
  latest?: number;
}): number {
  const wanted = Math.min(toStartFrame(desiredFrom), latest);
  const fits = (from: number) => from <= latest && canPlaceClip({ clips, sceneId, from, durationInFrames });
  if (fits(wanted)) return wanted;
  const besideOthers = clips
    .filter((other) => other.sceneId !== sceneId)
    .toSorted((a, b) => a.from - b.from)
    .flatMap((other) => [other.from + other.durationInFrames, Math.max(0, other.from - durationInFrames)]);
  return nearest([0, ...besideOthers].filter(fits), wanted) ?? wanted;
}

/** The clips in the order of their starts, each with the gap that puts it there. */
function scenesFromStartFrames({
  placements,
}: {
  placements: readonly { scene: Clip; from: number }[];
}): Clip[] {
  let previous: Clip | null = null;
  let end = 0;
  return placements
    .toSorted((a, b) => a.from - b.from || a.scene.id.localeCompare(b.scene.id))
    .map(({ scene, from }) => {
      const gap = previous ? from - end : Math.max(0, from);
      if (previous && gap < 0) {
        throw new Error(`Scene "${scene.id}" overlaps "${previous.id}" on the same track`);
      }
      previous = scene;
      end = from + scene.durationInFrames;
      return scene.gapBeforeFrames === gap ? scene : { ...scene, gapBeforeFrames: gap };
    });
}

/** The track with exactly the targeted clips, each at its target. */
function rebuildTrack({ track, targets }: { track: Track; targets: readonly PlacementTarget[] }): Track {
  const clips = new Map(track.clips.map((clip) => [clip.id, clip]));
  const placements = targets.map(({ sceneId, from }) => {
    const scene = clips.get(sceneId);
    if (!scene) throw new Error(`Unknown scene "${sceneId}" on track "${track.id}"`);
    return { scene, from };
  });
  return { ...track, clips: scenesFromStartFrames({ placements }) };
}

/** The track without a clip; every other clip stays on its frame. */
export const withoutClip = (track: Track, sceneId: string): Track =>
  rebuildTrack({ track, targets: trackPlacements({ track }).filter((other) => other.sceneId !== sceneId) });

/** The track with a clip added, or put in place of the one of its id; every other clip stays on its frame. */
export function withClipAt(track: Track, clip: Clip, from: number): Track {
  const others = trackPlacements({ track }).filter((other) => other.sceneId !== clip.id);
  return rebuildTrack({
    track: { ...track, clips: [...others.map(({ scene }) => scene), clip] },
    targets: [...others, { sceneId: clip.id, from }],
  });
}
