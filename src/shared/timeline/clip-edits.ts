import { isSceneClip, type Clip, type Track, type VideoManifest } from "../schema/manifest.ts";
import { listAllClips, listClips, sceneIntrinsicDurationInFrames } from "../schema/placements.ts";
import { findSceneLocation } from "./focus.ts";
import { mapClips } from "./map-clips.ts";
import {
  nearestValidStart,
  snapStartFrame,
  trackPlacements,
  withClipAt,
  withoutClip,
  type TrackPlacement,
} from "./placement.ts";

/** A clip of the manifest's own tracks, with its neighbours in time. */
interface PlacedClip {
  track: Track;
  placement: TrackPlacement;
  previous: TrackPlacement | undefined;
  next: TrackPlacement | undefined;
}

function locate(manifest: VideoManifest, sceneId: string): PlacedClip {
  const location = findSceneLocation({ manifest, sceneId });
  if (!location) throw new Error(`Unknown scene "${sceneId}"`);
  const { track, sceneIndex } = location;
  const placements = trackPlacements({ track });
  return {
    track,
    placement: placements[sceneIndex]!,
    previous: placements[sceneIndex - 1],
    next: placements[sceneIndex + 1],
  };
}

const endOf = (placement: TrackPlacement) => placement.from + placement.durationInFrames;

const replaceTrack = (manifest: VideoManifest, track: Track, changed: Track): VideoManifest => ({
  ...manifest,
  tracks: manifest.tracks.map((other) => (other === track ? changed : other)),
});

/**
 * Clips whose lengths were rounded one by one may add up to so much more than their scene, which then counts as ending
 * with them. Frames.
 */
const ROUNDING_FRAMES = 3;

/**
 * Runs an edit on one level as if its tracks were the whole video, and has the scenes around it follow. A scene that
 * ended with its content still does, as far as the next clip allows; one that was cut shorter stays so. None is ever
 * longer than its content, which would make the video unreadable.
 */
export function editLevel({
  manifest,
  focusStack: [sceneId, ...deeper],
  edit,
  end = Infinity,
}: {
  manifest: VideoManifest;
  focusStack: readonly string[];
  /** `end` is the last frame at which the level can end: a clip behind it would be out of reach. */
  edit: (level: VideoManifest, end: number) => VideoManifest;
  end?: number;
}): VideoManifest {
  if (sceneId === undefined) return edit(manifest, end);
  const { track, placement, next } = locate(manifest, sceneId);
  const { scene, from } = placement;
  if (!isSceneClip(scene)) throw new Error(`"${sceneId}" is no scene`);
  const { durationInFrames } = scene;
  const contentBefore = sceneIntrinsicDurationInFrames({ scene });
  const isCut = contentBefore - durationInFrames > ROUNDING_FRAMES;
  const room = isCut
    ? durationInFrames
    : Math.max(durationInFrames, Math.min(end, next?.from ?? Infinity) - from);
  const inside = { ...manifest, tracks: scene.tracks };
  const { tracks } = editLevel({ manifest: inside, focusStack: deeper, edit, end: room });
  const edited = { ...scene, tracks };
  const content = sceneIntrinsicDurationInFrames({ scene: edited });
  if (content !== contentBefore) edited.durationInFrames = Math.max(1, Math.min(room, content));
  return replaceTrack(manifest, track, withClipAt(track, edited, from));
}

/**
 * The last start at which a clip of a level lies before the level's end. One that already reaches beyond, because its
 * scene was cut shorter, only has to begin before it.
 */
const latestStart = (placement: TrackPlacement, end: number) =>
  endOf(placement) - end > ROUNDING_FRAMES
    ? end - 1
    : Math.max(placement.from, end - placement.durationInFrames);

/** The clip goes to the free place nearest to where it is wanted; no other clip moves. */
export function moveScene({
  manifest,
  sceneId,
  targetTrackId,
  startFrame,
  playheadFrame,
  snap = true,
  end = Infinity,
}: {
  manifest: VideoManifest;
  sceneId: string;
  targetTrackId: string;
  startFrame: number;
  playheadFrame?: number;
  snap?: boolean;
  end?: number;
}): VideoManifest {
  const { track, placement } = locate(manifest, sceneId);
  const target = manifest.tracks.find(({ id }) => id === targetTrackId);
  if (!target) throw new Error(`Unknown track "${targetTrackId}"`);

  const left = withoutClip(track, sceneId);
  const goal = target === track ? left : target;
  const clips = trackPlacements({ track: goal });
  const from = nearestValidStart({
    clips,
    sceneId,
    desiredFrom: snapStartFrame({ frame: startFrame, clips, excludeSceneId: sceneId, playheadFrame, snap }),
    durationInFrames: placement.durationInFrames,
    latest: latestStart(placement, end),
  });
  return replaceTrack(
    target === track ? manifest : replaceTrack(manifest, track, left),
    target,
    withClipAt(goal, placement.scene, from),
  );
}

/** The clip keeps its start and ends before the next one; a scene ends with its content at the latest. */
export function trimSceneEnd({
  manifest,
  sceneId,
  durationInFrames,
  end = Infinity,
}: {
  manifest: VideoManifest;
  sceneId: string;
  durationInFrames: number;
  end?: number;
}): VideoManifest {
  const { track, placement, next } = locate(manifest, sceneId);
  const room = Math.min(next?.from ?? Infinity, Math.max(end, endOf(placement))) - placement.from;
  const wanted = Math.min(Math.round(durationInFrames), room, contentLength(placement.scene));
  const trimmed = { ...placement.scene, durationInFrames: Math.max(1, wanted) };
  return replaceTrack(manifest, track, withClipAt(track, trimmed, placement.from));
}

/** How long a clip may be at most: a scene no longer than what it holds. */
const contentLength = (clip: Clip) =>
  isSceneClip(clip) ? sceneIntrinsicDurationInFrames({ scene: clip }) : Infinity;

/** The clip keeps its end. It still plays from its own beginning: there is no in-point. */
export function trimSceneStart({
  manifest,
  sceneId,
  startFrame,
}: {
  manifest: VideoManifest;
  sceneId: string;
  startFrame: number;
}): VideoManifest {
  const { track, placement, previous } = locate(manifest, sceneId);
  const end = endOf(placement);
  const earliest = Math.max(previous ? endOf(previous) : 0, end - contentLength(placement.scene));
  const from = Math.min(end - 1, Math.max(earliest, Math.round(startFrame)));
  const trimmed = { ...placement.scene, durationInFrames: end - from };
  return replaceTrack(manifest, track, withClipAt(track, trimmed, from));
}

/** A scene goes with everything in it. */
export function deleteScene({
  manifest,
  sceneId,
}: {
  manifest: VideoManifest;
  sceneId: string;
}): VideoManifest {
  const { track } = locate(manifest, sceneId);
  if (listClips(manifest).length <= 1) throw new Error("Cannot delete the last clip");
  return replaceTrack(manifest, track, withoutClip(track, sceneId));
}

/**
 * The copy goes right after the clip, or to the free place nearest to that. `reservedIds` are ids in use outside
 * the given manifest's tracks.
 */
export function duplicateScene({
  manifest,
  sceneId,
  reservedIds = [],
  end = Infinity,
}: {
  manifest: VideoManifest;
  sceneId: string;
  reservedIds?: Iterable<string>;
  end?: number;
}): { manifest: VideoManifest; clipId: string; idMap: Map<string, string> } {
  const { track, placement } = locate(manifest, sceneId);
  const usedIds = new Set([...listAllClips(manifest).map(({ id }) => id), ...reservedIds]);
  const { clip, idMap } = cloneClipWithNewIds({ clip: placement.scene, usedIds });
  const from = nearestValidStart({
    clips: trackPlacements({ track }),
    sceneId: clip.id,
    desiredFrom: endOf(placement),
    durationInFrames: clip.durationInFrames,
    latest: latestStart(placement, end),
  });
  return { manifest: replaceTrack(manifest, track, withClipAt(track, clip, from)), clipId: clip.id, idMap };
}

/** Copies a clip with all that it holds. New ids join `usedIds`; `idMap` leads from old to new ones. */
function cloneClipWithNewIds({ clip, usedIds }: { clip: Clip; usedIds: Set<string> }): {
  clip: Clip;
  idMap: Map<string, string>;
} {
  const idMap = new Map<string, string>();
  const copyOf = (original: Clip): Clip => {
    const id = createUniqueClipId({ usedIds, base: original.id });
    usedIds.add(id);
    idMap.set(original.id, id);
    const copy = { ...original, id };
    if (copy.props) copy.props = structuredClone(copy.props);
    if (!isSceneClip(copy)) return copy;
    return { ...copy, tracks: copy.tracks.map((track) => ({ ...track, clips: track.clips.map(copyOf) })) };
  };
  return { clip: copyOf(clip), idMap };
}

/** The base itself when it is free, else with the first free number behind it, from 2. */
export function createUniqueClipId({
  usedIds,
  base,
}: {
  usedIds: ReadonlySet<string>;
  base: string;
}): string {
  let id = base;
  for (let number = 2; usedIds.has(id); number++) id = `${base}-${number}`;
  return id;
}

/** Renames a clip, at whatever depth it lies. */
export const updateScene = ({
  manifest,
  sceneId,
  title,
}: {
  manifest: VideoManifest;
  sceneId: string;
  title?: string;
}): VideoManifest => ({
  ...manifest,
  tracks: mapClips(manifest.tracks, (clip) =>
    clip.id === sceneId && title !== undefined ? { ...clip, title } : clip,
  ),
});
