import { isSceneClip, type Clip, type Track, type VideoManifest } from "../schema/manifest.ts";
import { listAllClips } from "../schema/placements.ts";
import { propsText } from "./prop-overrides.ts";

const sameItems = <T>(left: readonly T[], right: readonly T[], same: (a: T, b: T) => boolean) =>
  left.length === right.length && left.every((item, index) => same(item, right[index]!));

const clipPropsEqual = ({ left, right }: { left: Clip; right: Clip }): boolean =>
  left === right ||
  (propsText(left) === propsText(right) &&
    (!isSceneClip(left) ||
      !isSceneClip(right) ||
      tracksPropsEqual({ left: left.tracks, right: right.tracks })));

export const tracksPropsEqual = ({ left, right }: { left: Track[]; right: Track[] }): boolean =>
  sameItems(left, right, (a, b) =>
    sameItems(a.clips, b.clips, (one, other) => clipPropsEqual({ left: one, right: other })),
  );

/** Whether tracks and clips are the same in name, order and time. Props and component files don't count. */
export const tracksStructureEqual = ({ left, right }: { left: Track[]; right: Track[] }): boolean =>
  sameItems(
    left,
    right,
    (a, b) =>
      a === b ||
      (a.id === b.id &&
        (a.title ?? "") === (b.title ?? "") &&
        (a.description ?? "") === (b.description ?? "") &&
        sameItems(a.clips, b.clips, clipStructureEqual)),
  );

const clipStructureEqual = (a: Clip, b: Clip): boolean =>
  a === b ||
  (a.id === b.id &&
    a.type === b.type &&
    a.title === b.title &&
    a.durationInFrames === b.durationInFrames &&
    (a.gapBeforeFrames ?? 0) === (b.gapBeforeFrames ?? 0) &&
    (!isSceneClip(a) || !isSceneClip(b) || tracksStructureEqual({ left: a.tracks, right: b.tracks })));

export const timelineStructureEqual = ({ left, right }: { left: VideoManifest; right: VideoManifest }) =>
  tracksStructureEqual({ left: left.tracks, right: right.tracks });

/** Whether two manifests are the same to the editor. Formats, component files and view state don't count. */
export const studioManifestEqual = ({ left, right }: { left: VideoManifest; right: VideoManifest }) =>
  left === right ||
  (left.slug === right.slug &&
    left.fps === right.fps &&
    left.title === right.title &&
    timelineStructureEqual({ left, right }) &&
    tracksPropsEqual({ left: left.tracks, right: right.tracks }));

/** Whether the clips, in their order, are drawn by the same component files. */
export const componentPathsEqual = ({ left, right }: { left: VideoManifest; right: VideoManifest }) =>
  left === right || sameItems(componentPaths(left), componentPaths(right), Object.is);

const componentPaths = (manifest: VideoManifest) =>
  listAllClips(manifest).map((clip) => (isSceneClip(clip) ? null : clip.component));
