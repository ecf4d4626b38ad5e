import type { ReactNode } from "react";

const SPARK = "M0-12c1.5 8 4 10.5 12 12-8 1.5-10.5 4-12 12-1.5-8-4-10.5-12-12 8-1.5 10.5-4 12-12Z";

/** The glow and the sparks around the drawing of an empty stage, which is 400 by 330. */
export const StageArt = ({ children }: { children: ReactNode }) => (
  <svg viewBox="0 0 400 330" className="w-full overflow-visible">
    <radialGradient id="stage-glow">
      <stop offset="0" stopColor="var(--accent)" stopOpacity="0.24" />
      <stop offset="1" stopColor="var(--accent)" stopOpacity="0" />
    </radialGradient>
    <ellipse cx="200" cy="160" rx="215" ry="160" fill="url(#stage-glow)" />
    {children}
    <path d={SPARK} transform="translate(376 26)" className="fill-accent" />
    <path d={SPARK} transform="translate(18 166) scale(0.66)" opacity="0.7" className="fill-accent" />
  </svg>
);
