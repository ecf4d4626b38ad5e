import type { WaveformBars } from "./peaks.ts";

/** In the drawing's own units: a bar and the gap after it, the bar alone, and the least that a bar shows. */
const PITCH = 3;
const WIDTH = 2;
const LEAST = 4;

export interface WaveBarsProps {
  bars: WaveformBars;
  /** How much has been played, in percent. */
  progress: number;
}

/** A waveform stretched over its area. */
export function WaveBars({ bars, progress }: WaveBarsProps) {
  const width = bars.length * PITCH;
  const drawn = bars.flatMap((level, index) => {
    if (level === null) return [];
    const x = index * PITCH;
    const height = Math.max(LEAST, level * 100);
    return [{ played: x < (progress / 100) * width, path: `M${x} 100v${-height}h${WIDTH}v${height}z` }];
  });
  const path = (played: boolean) =>
    drawn
      .filter((bar) => bar.played === played)
      .map((bar) => bar.path)
      .join("");
  return (
    <svg
      viewBox={`0 0 ${width} 100`}
      preserveAspectRatio="none"
      aria-hidden
      className="size-full fill-accent"
    >
      <path d={path(true)} />
      <path d={path(false)} opacity={0.35} />
    </svg>
  );
}
