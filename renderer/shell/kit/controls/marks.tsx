import type { ReactNode } from "react";
import { classes } from "../dom/classes.ts";

export type Tone = "neutral" | "accent" | "success" | "warning" | "danger";

const SOFT: Record<Tone, string> = {
  neutral: "bg-hover text-muted",
  accent: "bg-accent-soft text-accent-ink",
  success: "bg-success-soft text-success-ink",
  warning: "bg-warning-soft text-warning-ink",
  danger: "bg-danger-soft text-danger-ink",
};

/** A word or number that qualifies what it stands beside. */
export const Badge = ({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) => (
  <span
    className={classes(
      "inline-flex h-4.5 min-w-4.5 shrink-0 items-center justify-center gap-1 rounded-sm px-1.5 text-2xs font-medium tabular-nums",
      SOFT[tone],
    )}
  >
    {children}
  </span>
);

/** The key caps of a shortcut, as in ["Ctrl", "K"]. */
export const Keys = ({ keys }: { keys: readonly string[] }) => (
  <span className="inline-flex gap-0.5">
    {keys.map((key) => (
      <kbd
        key={key}
        className="inline-grid h-4.5 min-w-4.5 place-items-center rounded-xs border border-line bg-panel px-1 font-sans text-2xs text-muted"
      >
        {key}
      </kbd>
    ))}
  </span>
);

/** How far something is, from 0 to 1; without a value it is under way, nobody knows how far. */
export const Progress = ({ label, value }: { label: string; value?: number }) => (
  <div
    role="progressbar"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={100}
    aria-valuenow={value === undefined ? undefined : Math.round(value * 100)}
    className="h-1 w-full overflow-hidden rounded-full bg-press"
  >
    <div
      style={{ width: value === undefined ? undefined : `${value * 100}%` }}
      className={classes(
        "h-full rounded-full bg-accent",
        value === undefined ? "kit-sweep w-1/3" : "transition-[width] duration-300",
      )}
    />
  </div>
);

/** One rating of five steps. */
export const Meter = ({ icon, label, value }: { icon?: ReactNode; label: string; value: number }) => (
  <div
    role="img"
    aria-label={`${label} ${value} of 5`}
    className="flex items-center gap-2 text-xs text-muted [&_svg]:size-3.5"
  >
    {icon}
    <span className="flex-1">{label}</span>
    <span className="flex gap-0.5">
      {[1, 2, 3, 4, 5].map((step) => (
        <span
          key={step}
          className={classes("h-2 w-2.5 rounded-[2px]", step <= value ? "bg-accent" : "bg-press")}
        />
      ))}
    </span>
  </div>
);
