import type { PlanStatus } from "../../../src/shared/assistant/plans.ts";

const RADIUS = 13;
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;
const COLOURS = {
  active: "stroke-accent",
  completed: "stroke-accent",
  blocked: "stroke-warning",
  cancelled: "stroke-faint",
};

export function ProgressRing({
  done,
  total,
  state,
}: {
  done: number;
  total: number;
  state: PlanStatus | "blocked";
}) {
  const share = state === "completed" ? 1 : total && done / total;
  const length = share && Math.max(0.01, share * CIRCUMFERENCE);
  const circle = { cx: 16, cy: 16, r: RADIUS };
  return (
    <svg aria-hidden viewBox="0 0 32 32" fill="none" strokeWidth={3} className="size-8 shrink-0 -rotate-90">
      <circle {...circle} className="stroke-press" />
      <circle
        {...circle}
        // A round end would draw a dot for nothing.
        strokeLinecap={share ? "round" : "butt"}
        strokeDasharray={`${length} ${CIRCUMFERENCE}`}
        className={`${COLOURS[state]} motion-safe:transition-[stroke-dasharray] motion-safe:duration-500`}
      />
    </svg>
  );
}
