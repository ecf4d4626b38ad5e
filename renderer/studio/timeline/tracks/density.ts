import { useCallback, useState } from "react";
import type { VideoUIState } from "../../../../src/shared/videos.ts";
import { api } from "../../../api.ts";
import type { TimelineProps } from "../../inputs.ts";

type DensityOptions = Pick<TimelineProps, "videoSlug" | "collapsed" | "collapsedTracks">;

export type Density = ReturnType<typeof useDensity>;

/** Which lanes are minimised. What the person chooses here stays with the video. */
export function useDensity({ videoSlug, collapsed, collapsedTracks }: DensityOptions) {
  const [compact, setCompact] = useFollowed(collapsed);
  const [minimised, setMinimised] = useFollowed(collapsedTracks);
  const toggleCompact = useCallback(() => {
    setCompact(!compact);
    remember(videoSlug, { timelineDensity: compact ? "expanded" : "compact" });
  }, [videoSlug, compact, setCompact]);
  const toggleMinimised = useCallback(
    (trackId: string) => {
      const others = minimised.filter((id) => id !== trackId);
      const now = others.length < minimised.length ? others : [...minimised, trackId];
      setMinimised(now);
      remember(videoSlug, { collapsedTracks: now });
    },
    [videoSlug, minimised, setMinimised],
  );
  return {
    /** Every lane is minimised, whatever else is chosen for it. */
    compact,
    isMinimised: (trackId: string) => compact || minimised.includes(trackId),
    toggleCompact,
    toggleMinimised,
  };
}

/** What can't be kept still holds for now. */
const remember = (videoSlug: string, state: VideoUIState) =>
  void api.videos.updateUIState(videoSlug, state).catch(() => {});

/** State that starts from a value given from outside, and takes it over again whenever that changes. */
function useFollowed<Value>(given: Value) {
  const [value, setValue] = useState(given);
  const [last, setLast] = useState(given);
  if (given !== last) {
    setLast(given);
    setValue(given);
  }
  return [value, setValue] as const;
}
