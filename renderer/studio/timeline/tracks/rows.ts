import type { Track } from "../../../../src/shared/schema/browser.ts";
import { trackKey } from "../../../../src/shared/timeline/index.ts";
import type { TimelineProps } from "../../inputs.ts";
import { COLLAPSED_LANE_HEIGHT, LANE_HEIGHT } from "../dimensions.ts";

/** A track as it stands on the timeline: its label, and its lane beside it. */
export interface TrackRow {
  track: Track;
  /** The track's name; one without goes by its id. */
  title: string;
  /** Under this it is known to be locked or hidden. */
  stateKey: string;
  /** Pixels. */
  height: number;
  isMinimised: boolean;
  isLocked: boolean;
  isHidden: boolean;
  /** A clip of another track is isolated. */
  isSetAside: boolean;
}

export const trackTitle = ({ title, id }: Track) => title ?? id;

/** The topmost layer comes first. */
export const trackRows = ({
  tracks,
  collapsed,
  collapsedTracks,
  scenePath,
  lockedTracks,
  hiddenTracks,
  focusedClipId,
}: TimelineProps): TrackRow[] =>
  tracks.toReversed().map((track) => {
    const stateKey = trackKey({ scenePath, trackId: track.id });
    const isMinimised = collapsed || collapsedTracks.includes(track.id);
    return {
      track,
      title: trackTitle(track),
      stateKey,
      height: isMinimised ? COLLAPSED_LANE_HEIGHT : LANE_HEIGHT,
      isMinimised,
      isLocked: lockedTracks.has(stateKey),
      isHidden: hiddenTracks.has(stateKey),
      isSetAside: focusedClipId !== null && !track.clips.some(({ id }) => id === focusedClipId),
    };
  });
