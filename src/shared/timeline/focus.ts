import {
  isSceneClip,
  type Clip,
  type SceneClip,
  type Track,
  type VideoManifest,
} from "../schema/manifest.ts";
import { allClipPlacementsFromManifest } from "../schema/placements.ts";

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

/** The scenes around a clip, outermost first: the focus stack of its level. */
export function focusStackOf({ manifest, sceneId }: { manifest: VideoManifest; sceneId: string }): string[] {
  const placement = allClipPlacementsFromManifest(manifest).find(({ clip }) => clip.id === sceneId);
  if (!placement) throw new Error(`Unknown scene "${sceneId}"`);
  return placement.ancestors.map(({ id }) => id);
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
