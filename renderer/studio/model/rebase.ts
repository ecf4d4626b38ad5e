import type { VideoManifest } from "../../../src/shared/schema/browser.ts";
import {
  applyScenePropOverrides,
  componentPathsEqual,
  diffScenePropOverrides,
  timelineStructureEqual,
} from "../../../src/shared/timeline/index.ts";

/**
 * Puts edits on top of what others have made of the same video meanwhile. What both have changed is theirs: a clip's
 * props, or else the timeline as a whole.
 */
export function rebase({
  base,
  edited,
  theirs,
}: {
  /** What both began with. */
  base: VideoManifest;
  edited: VideoManifest;
  theirs: VideoManifest;
}): VideoManifest {
  const theirProps = diffScenePropOverrides({ from: base, to: theirs });
  const sides = { left: base, right: theirs };
  if (timelineStructureEqual(sides) && componentPathsEqual(sides)) {
    return applyScenePropOverrides({ manifest: { ...theirs, tracks: edited.tracks }, overrides: theirProps });
  }
  const props = Object.entries(diffScenePropOverrides({ from: base, to: edited }));
  const overrides = Object.fromEntries(props.filter(([clipId]) => !Object.hasOwn(theirProps, clipId)));
  return applyScenePropOverrides({ manifest: theirs, overrides });
}
