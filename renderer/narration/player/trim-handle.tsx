import { useState, type KeyboardEvent, type PointerEvent } from "react";
import { clamp } from "../../../src/shared/base/numbers.ts";
import type { TrimBounds } from "../../../src/shared/narration/take-edits.ts";
import { classes } from "../../shell/kit/index.ts";
import { percent, shareAt } from "../layout.tsx";
import { placeOf } from "./waveform.tsx";

interface TrimHandleProps {
  side: "start" | "end";
  trim: TrimBounds;
  duration: number;
  /** Without a time, that side is trimmed automatically again. */
  onChange: (time?: number) => void;
}

const DIRECTIONS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** Its parent is the waveform, which spans the take. */
export function TrimHandle({ side, trim, duration, onChange }: TrimHandleProps) {
  const [isDragged, setDragged] = useState(false);
  const isStart = side === "start";
  const value = trim[side];
  const [low, high] = trim.limits[side];
  // The trim points are rounded, so the end may lie a hair behind the take's.
  const trimmed = Math.max(0, isStart ? value : duration - value).toFixed(2);
  const gap = isStart ? `${trim.lead.toFixed(2)}s before` : `${trim.tail.toFixed(2)}s after`;

  const moveTo = (time: number) => onChange(clamp(Math.round(time * 100) / 100, low, high));
  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    const share = shareAt(event, event.currentTarget.parentElement!);
    if (isDragged && Number.isFinite(share)) moveTo(share * duration);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const direction = DIRECTIONS[event.key];
    if (!direction) return;
    event.preventDefault();
    moveTo(value + direction * (event.shiftKey ? 0.1 : 0.01));
  };
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={`Trim ${side}`}
      aria-valuemin={low}
      aria-valuemax={high}
      aria-valuenow={value}
      aria-valuetext={`${trimmed} seconds trimmed`}
      title={
        Math.abs(value - trim.auto[side]) > 0.005
          ? "Double-click to go back to the automatic trim"
          : undefined
      }
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        setDragged(true);
      }}
      onPointerMove={onPointerMove}
      onLostPointerCapture={() => setDragged(false)}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={() => onChange()}
      onKeyDown={onKeyDown}
      style={{ left: percent(placeOf(value, duration)) }}
      className={classes(
        "group/handle absolute inset-y-0 z-10 flex w-3 cursor-ew-resize touch-none items-center outline-none",
        !isStart && "-translate-x-full justify-end",
      )}
    >
      <span className="h-10 w-1.25 rounded-full bg-accent opacity-unhovered ring-2 ring-raised transition-opacity group-hover/wave:opacity-100 group-focus/handle:opacity-100" />
      <span
        className={classes(
          "pointer-events-none absolute bottom-full hidden rounded-sm bg-tip px-2 py-1 text-xs whitespace-nowrap text-on-tip tabular-nums group-focus/handle:block",
          isStart ? "left-0" : "right-0",
        )}
      >
        {`Trim ${trimmed}s · ${gap} speech`}
      </span>
    </div>
  );
}
