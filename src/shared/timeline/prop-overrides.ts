import type { Clip, VideoManifest } from "../schema/manifest.ts";
import { listAllClips } from "../schema/placements.ts";
import { mapClips } from "./map-clips.ts";

/** Clip id → the clip's whole new props: edits that aren't part of the manifest yet. */
export type PropOverrides = Record<string, Record<string, unknown>>;

/** Returns the given manifest itself when there is nothing to lay over it. */
export function applyScenePropOverrides({
  manifest,
  overrides,
}: {
  manifest: VideoManifest;
  overrides: PropOverrides;
}): VideoManifest {
  if (Object.keys(overrides).length === 0) return manifest;
  const tracks = mapClips(manifest.tracks, (clip) =>
    Object.hasOwn(overrides, clip.id) ? { ...clip, props: overrides[clip.id] } : clip,
  );
  return { ...manifest, tracks };
}

export const propsText = (clip: Clip | undefined) => JSON.stringify(clip?.props ?? {});

/** The props of every clip whose props differ between the two, as the later one has them. */
export function diffScenePropOverrides({
  from,
  to,
}: {
  from: VideoManifest;
  to: VideoManifest;
}): PropOverrides {
  const earlier = new Map(listAllClips(from).map((clip) => [clip.id, clip]));
  const changed = listAllClips(to).filter((clip) => propsText(clip) !== propsText(earlier.get(clip.id)));
  return Object.fromEntries(changed.map((clip) => [clip.id, { ...clip.props }]));
}
