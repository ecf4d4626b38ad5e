import { Check } from "lucide-react";
import type { NarrationStep } from "../../../src/shared/narration/session.ts";
import { classes } from "../../shell/kit/index.ts";

export function StepBadge({ step, current = false }: { step: NarrationStep; current?: boolean }) {
  const isDone = step.state === "done";
  const isBegun = current || step.state !== "not-recorded";
  return (
    <span
      className={classes(
        "grid size-7 shrink-0 place-items-center rounded-full text-xs font-semibold text-on-accent tabular-nums",
        isDone ? "bg-success" : isBegun ? "bg-accent" : "bg-press text-muted!",
      )}
    >
      {isDone ? <Check size={14} strokeWidth={3} /> : step.index + 1}
    </span>
  );
}

export function ProgressRing({ done, total, size }: { done: number; total: number; size: number }) {
  const isLarge = size > 60;
  const stroke = isLarge ? 9 : 4;
  const circle = { cx: size / 2, cy: size / 2, r: (size - stroke) / 2, strokeWidth: stroke, fill: "none" };
  const length = 2 * Math.PI * circle.r;
  return (
    <span
      className="relative grid shrink-0 place-content-center text-center"
      style={{ width: size, height: size }}
    >
      <svg aria-hidden width={size} height={size} className="absolute inset-0 -rotate-90">
        <circle {...circle} className="stroke-press" />
        <circle
          {...circle}
          strokeLinecap="round"
          strokeDasharray={length}
          strokeDashoffset={length * (1 - (total && done / total))}
          className="stroke-success transition-[stroke-dashoffset] duration-500"
        />
      </svg>
      {isLarge ? (
        <>
          <span className="font-display text-xl font-semibold">
            {done} <span className="text-md text-muted">/ {total}</span>
          </span>
          <span className="text-xs text-muted">sections</span>
        </>
      ) : (
        <span className="text-2xs font-semibold tracking-tight">{`${done}/${total}`}</span>
      )}
    </span>
  );
}
