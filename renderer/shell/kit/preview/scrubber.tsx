import type { KeyboardEvent, PointerEvent } from "react";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { classes } from "../dom/classes.ts";
import { formatClock } from "./clock.ts";
import type { WaveformBars } from "./peaks.ts";
import { WaveBars } from "./wave-bars.tsx";

/** Above this length, in seconds, every fifth second is marked in place of every one. */
const DENSE_TICKS_UP_TO = 60;

export interface ScrubberProps {
  /** In seconds, like every time here. */
  time: number;
  duration: number;
  /** What an arrow key moves; with Shift it is a second. */
  step: number;
  waveform?: WaveformBars;
  onSeek: (time: number) => void;
  disabled?: boolean;
}

/** Where a player stands and where it should go. */
export function Scrubber({ time, duration, step, waveform, onSeek, disabled }: ScrubberProps) {
  const progress = duration > 0 ? Math.min(100, (time / duration) * 100) : 0;

  const seekTo = (event: PointerEvent<HTMLDivElement>) => {
    const { left, width } = event.currentTarget.getBoundingClientRect();
    const fraction = clamp((event.clientX - left) / width, 0, 1);
    onSeek(Math.max(0, duration) * fraction);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const target = arrowTarget({ event, time, duration, step });
    if (target === undefined) return;
    event.preventDefault();
    event.stopPropagation(); // the player would seek again
    onSeek(target);
  };
  const spacing = duration > DENSE_TICKS_UP_TO ? 5 : 1;
  const ticks = Array.from(
    { length: Math.floor(Math.max(0, duration) / spacing) + 1 },
    (_, index) => index * spacing,
  );
  const bars = waveform?.length ? waveform : undefined;
  return (
    <div
      role="slider"
      aria-label="Scrub"
      aria-valuemin={0}
      aria-valuemax={Math.round(duration * 100) / 100}
      aria-valuenow={Math.round(time * 100) / 100}
      aria-valuetext={formatClock(time)}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? undefined : 0}
      onKeyDown={disabled ? undefined : onKeyDown}
      onPointerDown={(event) => {
        if (event.button !== 0 || disabled) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        seekTo(event);
      }}
      onPointerMove={(event) => {
        if (!disabled && event.currentTarget.hasPointerCapture(event.pointerId)) seekTo(event);
      }}
      className={classes("relative h-8 min-w-0 flex-1 touch-none rounded-xs", disabled && "opacity-50")}
    >
      {bars ? (
        <div className="absolute inset-x-0 top-1 bottom-1.5">
          <WaveBars bars={bars} progress={progress} />
        </div>
      ) : (
        <div className="absolute inset-x-0 top-1/2 h-1 -translate-y-1/2 overflow-hidden rounded-full bg-press">
          <div style={{ width: `${progress}%` }} className="h-full bg-accent" />
        </div>
      )}
      {ticks.map((tick) => (
        <span
          key={tick}
          data-tick=""
          style={{ left: duration > 0 ? `${(tick / duration) * 100}%` : 0 }}
          className="absolute bottom-0 h-1 w-px bg-line-strong"
        />
      ))}
      <span
        style={{ left: `${progress}%` }}
        className="absolute inset-y-0 -ml-px w-0.5 rounded-full bg-ink"
      />
    </div>
  );
}

interface ArrowMove {
  event: Pick<KeyboardEvent, "key" | "shiftKey">;
  time: number;
  duration: number;
  step: number;
}

/** Where an arrow key leads; undefined for any other key. */
export function arrowTarget({ event, time, duration, step }: ArrowMove): number | undefined {
  const by = event.shiftKey ? 1 : step;
  if (event.key === "ArrowLeft") return Math.max(0, time - by);
  if (event.key === "ArrowRight") return Math.min(duration, time + by);
  return undefined;
}
