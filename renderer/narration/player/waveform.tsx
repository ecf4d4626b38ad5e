import { memo, useEffect, useState } from "react";
import { downsamplePeaks } from "../../../src/shared/media/file-peaks.ts";
import type { TimeRange } from "../../../src/shared/narration/take-edits.ts";
import { classes } from "../../shell/kit/index.ts";
import { useSelected } from "../../store.ts";
import { percent } from "../layout.tsx";
import { cutRegions } from "../words/marks.ts";
import type { TakePlayer } from "./take-player.ts";

const BARS = 220;

/** Heights from 0 to 1; undefined while they load, and an empty list for a take that can't be read. */
export function useTakePeaks(src: string): number[] | undefined {
  const [loaded, setLoaded] = useState<{ src: string; peaks: number[] }>();
  useEffect(() => {
    const wanted = new AbortController();
    void readPeaks(src, wanted.signal)
      .catch(() => [])
      .then((peaks) => wanted.signal.aborted || setLoaded({ src, peaks }));
    return () => wanted.abort();
  }, [src]);
  return loaded?.src === src ? loaded.peaks : undefined;
}

/** The samples, hundreds of megabytes for a long take, don't outlive this function. */
async function readPeaks(src: string, signal: AbortSignal): Promise<number[]> {
  const file = await (await fetch(src, { signal })).arrayBuffer();
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(file);
  return downsamplePeaks(sound.getChannelData(0), BARS).map(Math.sqrt);
}

export interface WaveformProps {
  player: TakePlayer;
  peaks: readonly number[] | undefined;
  /** Undefined for a take that has no edits yet. */
  segments: readonly TimeRange[] | undefined;
  duration: number;
}

/** Where a time of the take lies across its waveform, from 0 to 1. */
export const placeOf = (time: number, duration: number) => time / Math.max(duration, 0.001);

const HATCHING =
  "repeating-linear-gradient(135deg, transparent 0 4px, color-mix(in srgb, var(--muted) 18%, transparent) 4px 6px)";

/** Fills its container: played, still to play and cut, with the cuts hatched. */
export const WaveBars = memo(function WaveBars({ player, peaks, segments, duration }: WaveformProps) {
  const count = peaks?.length ?? 0;
  const played = useSelected(player, ({ time }) => Math.floor(placeOf(time, duration) * count + 0.5));
  if (!peaks) return <p className="grid h-full place-items-center text-xs text-muted">Loading waveform…</p>;
  const cuts = cutRegions(segments, duration);
  const colour = (bar: number) => {
    const time = ((bar + 0.5) / count) * duration;
    if (cuts.some(({ start, end }) => start <= time && time < end)) return "bg-muted/25";
    return bar < played ? "bg-accent-ink" : "bg-accent-ink/45";
  };
  return (
    <div data-waveform className="relative flex h-full items-center gap-px contain-strict">
      {peaks.map((peak, bar) => (
        <span
          key={bar}
          className={classes("flex-1 rounded-full", colour(bar))}
          style={{ height: percent(Math.max(0.04, peak)) }}
        />
      ))}
      {cuts.map(({ start, end }) => (
        <div
          key={start}
          className="pointer-events-none absolute inset-y-0"
          style={{
            left: percent(placeOf(start, duration)),
            width: percent(placeOf(end - start, duration)),
            background: HATCHING,
          }}
        />
      ))}
    </div>
  );
});

/** Spans its container's height. It moves on a layer of its own, so nothing else is drawn again. */
export function Playhead({ player, duration }: Pick<WaveformProps, "player" | "duration">) {
  const place = useSelected(player, ({ time }) => Math.min(1, placeOf(time, duration)));
  return (
    <div className="pointer-events-none absolute -inset-x-px inset-y-0 pr-0.5 contain-strict">
      <div
        className="h-full border-l-2 border-ink will-change-transform"
        style={{ transform: `translateX(${percent(place)})` }}
      />
    </div>
  );
}
