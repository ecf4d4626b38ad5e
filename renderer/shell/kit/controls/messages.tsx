import type { ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import type { Tone } from "./marks.tsx";

export interface EmptyStateProps {
  /** A lucide icon, or a drawing of its own size. */
  icon?: ReactNode;
  title: ReactNode;
  /** What will be here, or how to begin. */
  children?: ReactNode;
  /** Buttons; the first one is the way on. */
  actions?: ReactNode;
}

/** Where something will be once there is any. */
export const EmptyState = ({ icon, title, children, actions }: EmptyStateProps) => (
  <div className="flex min-h-full flex-col items-center justify-center gap-2 p-10 text-center">
    {icon && <div className="mb-2 text-accent-ink [&>svg]:size-8 [&>svg]:stroke-[1.5]">{icon}</div>}
    <h2 className="font-display text-lg font-semibold text-balance text-ink">{title}</h2>
    {children && <div className="max-w-[44ch] text-base text-pretty text-muted">{children}</div>}
    {actions && <div className="mt-4 flex flex-wrap justify-center gap-2">{actions}</div>}
  </div>
);

export interface BannerProps {
  tone?: Tone;
  icon?: ReactNode;
  /** Buttons at its end. */
  actions?: ReactNode;
  children: ReactNode;
}

const TONES: Record<Tone, string> = {
  neutral: "bg-panel text-ink [&_svg]:text-muted",
  accent: "bg-accent-soft text-ink [&_svg]:text-accent-ink",
  success: "bg-success-soft text-ink [&_svg]:text-success-ink",
  warning: "bg-warning-soft text-ink [&_svg]:text-warning-ink",
  danger: "bg-danger-soft text-ink [&_svg]:text-danger-ink",
};

/** A sentence about the state of what it stands in, for as long as that state lasts. */
export const Banner = ({ tone = "neutral", icon, actions, children }: BannerProps) => (
  <div
    role={tone === "danger" ? "alert" : "status"}
    className={classes(
      "flex flex-wrap items-center gap-x-2.5 gap-y-1.5 rounded-md px-3 py-2 text-sm",
      TONES[tone],
    )}
  >
    <div className="flex min-w-0 flex-[1_1_220px] gap-2.5">
      {icon && <span className="shrink-0 pt-px [&_svg]:size-4">{icon}</span>}
      <div className="min-w-0 select-text">{children}</div>
    </div>
    {actions && <div className="ml-auto flex flex-wrap justify-end gap-1.5">{actions}</div>}
  </div>
);

/** Covers a view while files are dragged over it, and says what dropping them does. */
export const DropOverlay = ({
  icon,
  title,
  children,
}: {
  icon: ReactNode;
  title: string;
  children: ReactNode;
}) => (
  <div className="pointer-events-none absolute inset-2 z-10 flex flex-col items-center justify-center gap-1 rounded-xl border-2 border-dashed border-accent bg-canvas/92 p-8 text-center text-muted">
    <span className="mb-2 text-accent-ink [&>svg]:size-8 [&>svg]:stroke-[1.5]">{icon}</span>
    <p className="font-display text-lg font-semibold text-ink">{title}</p>
    {children}
  </div>
);
