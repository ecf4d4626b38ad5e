import {
  isSceneClip,
  type Clip,
  type SceneClip,
  type Track,
  type VideoManifest,
} from "../schema/manifest.ts";
import { sceneIntrinsicDurationInFrames } from "../schema/placements.ts";
import { trackPlacements, withClipAt } from "./placement.ts";

/** What the user has stepped into. Edits act on the tracks of the innermost scene, the focus level. */
export interface TimelineFocus {
  /** The scenes entered, outermost first; empty on the video's own level. */
  focusStack: string[];
  /** A clip of that level that is shown on its own. */
  isolatedClipId: string | null;
}

export interface ClipLocation {
  trackIndex: number;
  /** The clip's place on its track. */
  sceneIndex: number;
  track: Track;
  scene: Clip;
}

/** Enters a scene or isolates another clip; done again, it leaves. */
export function focusAfterOpen({
  focus: { focusStack, isolatedClipId },
  clipId,
  type,
}: {
  focus: TimelineFocus;
  clipId: string;
  type: Clip["type"];
}): TimelineFocus {
  if (type !== "scene") return { focusStack, isolatedClipId: clipId === isolatedClipId ? null : clipId };
  const entered = focusStack.at(-1) === clipId;
  return { focusStack: entered ? focusStack.slice(0, -1) : [...focusStack, clipId], isolatedClipId: null };
}

/** One step out. Returns the given focus itself when there is nothing to leave. */
export function focusAfterLeave({ focus }: { focus: TimelineFocus }): TimelineFocus {
  if (focus.isolatedClipId !== null) return { ...focus, isolatedClipId: null };
  if (focus.focusStack.length === 0) return focus;
  return { focusStack: focus.focusStack.slice(0, -1), isolatedClipId: null };
}

export const focusGoesDeeper = ({ before, after }: { before: TimelineFocus; after: TimelineFocus }) =>
  (after.isolatedClipId !== null && after.isolatedClipId !== before.isolatedClipId) ||
  after.focusStack.length > before.focusStack.length;

const ROOT_FOCUS_PATH_KEY = "root";

const focusPathKey = ({ focusStack }: { focusStack: readonly string[] }) =>
  focusStack.map(encodeURIComponent).join("/") || ROOT_FOCUS_PATH_KEY;

/** Under this key a level's zoom is remembered. */
export function timelineZoomMemoryKey({
  focusStack,
  isolatedSceneId = null,
}: {
  focusStack: readonly string[];
  isolatedSceneId?: string | null;
}): string {
  const path = focusPathKey({ focusStack });
  return isolatedSceneId === null ? path : `${path}::isolate:${encodeURIComponent(isolatedSceneId)}`;
}

/** Under this key a track is hidden or locked. A track of the video's own level has its id as the key. */
export const trackKey = ({ scenePath, trackId }: { scenePath: readonly string[]; trackId: string }) =>
  [...scenePath, trackId].join("/");

export function tracksAtFocus({
  manifest,
  focusStack = [],
}: {
  manifest: VideoManifest;
  focusStack?: readonly string[];
}): Track[] {
  return focusStack.reduce((tracks, id) => {
    const scene = tracks
      .map((track) => track.clips.find((clip) => clip.id === id))
      .find((clip): clip is SceneClip => clip !== undefined && isSceneClip(clip));
    if (!scene) throw new Error(`Unknown scene "${id}" in focus stack`);
    return scene.tracks;
  }, manifest.tracks);
}

const replaceTracksAtFocus = ({
  manifest,
  focusStack = [],
  tracks,
}: {
  manifest: VideoManifest;
  focusStack?: readonly string[];
  tracks: Track[];
}): VideoManifest => ({ ...manifest, tracks: replaceInside(manifest.tracks, focusStack, tracks) });

function replaceInside(outer: Track[], [id, ...deeper]: readonly string[], tracks: Track[]): Track[] {
  if (id === undefined) return tracks;
  return outer.map((track) =>
    track.clips.some((clip) => clip.id === id)
      ? {
          ...track,
          clips: track.clips.map((clip) =>
            clip.id === id && isSceneClip(clip)
              ? { ...clip, tracks: replaceInside(clip.tracks, deeper, tracks) }
              : clip,
          ),
        }
      : track,
  );
}

/** Runs an edit as if the focus level were the whole video. Only what it does to the tracks counts. */
export function withFocusedTracks({
  manifest,
  focusStack = [],
  edit,
}: {
  manifest: VideoManifest;
  focusStack?: readonly string[];
  edit: (level: VideoManifest) => VideoManifest;
}): VideoManifest {
  const level = { ...manifest, tracks: tracksAtFocus({ manifest, focusStack }) };
  return replaceTracksAtFocus({ manifest, focusStack, tracks: edit(level).tracks });
}

/** Looks on the focus level only, not inside its scenes. */
export function findSceneLocation({
  manifest,
  sceneId,
  focusStack = [],
}: {
  manifest: VideoManifest;
  sceneId: string;
  focusStack?: readonly string[];
}): ClipLocation | null {
  for (const [trackIndex, track] of tracksAtFocus({ manifest, focusStack }).entries()) {
    const sceneIndex = track.clips.findIndex((clip) => clip.id === sceneId);
    const scene = track.clips[sceneIndex];
    if (scene) return { trackIndex, sceneIndex, track, scene };
  }
  return null;
}

/**
 * Cuts the scenes that were stepped into to what they hold, from the innermost out. A scene longer than its
 * content makes a video unreadable, so an edit inside a scene ends with this.
 */
export function cutScenesToContent({
  manifest,
  focusStack,
}: {
  manifest: VideoManifest;
  focusStack: readonly string[];
}): VideoManifest {
  return focusStack.reduceRight((edited, sceneId, depth) => {
    const outside = focusStack.slice(0, depth);
    const location = findSceneLocation({ manifest: edited, sceneId, focusStack: outside });
    if (!location || !isSceneClip(location.scene)) return edited;
    const { scene, track } = location;
    const content = Math.max(1, sceneIntrinsicDurationInFrames({ scene }));
    if (scene.durationInFrames <= content) return edited;
    const { from } = trackPlacements({ track })[location.sceneIndex]!;
    const cut = withClipAt(track, { ...scene, durationInFrames: content }, from);
    const tracks = tracksAtFocus({ manifest: edited, focusStack: outside }).with(location.trackIndex, cut);
    return replaceTracksAtFocus({ manifest: edited, focusStack: outside, tracks });
  }, manifest);
}
