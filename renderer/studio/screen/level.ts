import {
  listAllClips,
  viewDuration,
  type Track,
  type VideoManifest,
} from "../../../src/shared/schema/browser.ts";
import { tracksAtFocus, type TimelineFocus } from "../../../src/shared/timeline/index.ts";

/** The part of the video that is on show: all of it, the scene that was stepped into, or an isolated clip. */
export interface Level {
  tracks: Track[];
  durationInFrames: number;
  /** From the whole video to what is on show. */
  path: { title: string; clipId: string | null; isIsolated?: boolean }[];
  /** Around the scene that was stepped into. */
  outer: { tracks: Track[]; clipId: string; title: string } | null;
}

export function shownLevel(manifest: VideoManifest, focus: TimelineFocus): Level {
  const { focusStack, isolatedClipId } = focus;
  const titles = new Map(listAllClips(manifest).map(({ id, title }) => [id, title]));
  const stepTo = (clipId: string) => ({ title: titles.get(clipId) || clipId, clipId });
  const path: Level["path"] = [{ title: manifest.title, clipId: null }, ...focusStack.map(stepTo)];
  if (isolatedClipId !== null) path.push({ ...stepTo(isolatedClipId), isIsolated: true });
  const sceneId = focusStack.at(-1);
  const outerTracks = sceneId === undefined ? null : tracksOf(manifest, focusStack.slice(0, -1));
  return {
    tracks: tracksOf(manifest, focusStack) ?? manifest.tracks,
    durationInFrames: viewDuration(manifest, focus),
    path,
    outer: outerTracks && {
      tracks: outerTracks,
      clipId: sceneId!,
      title: path[focusStack.length - 1]!.title,
    },
  };
}

/** Null for a scene that has gone. */
function tracksOf(manifest: VideoManifest, focusStack: readonly string[]): Track[] | null {
  try {
    return tracksAtFocus({ manifest, focusStack });
  } catch {
    return null;
  }
}
