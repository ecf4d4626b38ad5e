import { useState } from "react";
import { api } from "../../api.ts";
import type { TimelineProps } from "../inputs.ts";

type DensityOptions = Pick<TimelineProps, "videoSlug" | "collapsed" | "collapsedTracks">;

export type Density = ReturnType<typeof useDensity>;

/** Which lanes are minimised. What the person chooses here stays with the video. */
export function useDensity({ videoSlug, collapsed, collapsedTracks }: DensityOptions) {
  const [compact, setCompact] = useFollowed(collapsed);
  const [minimised, setMinimised] = useFollowed(collapsedTracks);
  // What can't be remembered still holds for now.
  const remember = (state: Parameters<typeof api.videos.updateUIState>[1]) =>
    void api.videos.updateUIState(videoSlug, state).catch(() => {});
  return {
    /** Every lane is minimised, whatever else is chosen for it. */
    compact,
    isMinimised: (trackId: string) => compact || minimised.includes(trackId),
    toggleCompact() {
      setCompact(!compact);
      remember({ timelineDensity: compact ? "expanded" : "compact" });
    },
    toggleMinimised(trackId: string) {
      const isMinimised = minimised.includes(trackId);
      const now = isMinimised ? minimised.filter((id) => id !== trackId) : [...minimised, trackId];
      setMinimised(now);
      remember({ collapsedTracks: now });
    },
  };
}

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
