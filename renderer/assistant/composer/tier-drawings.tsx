import type { ReactNode } from "react";
import type { ModelTier } from "../../../src/shared/app/settings.ts";

type Star = [x: number, y: number, radius: number];

/** A four-pointed star: four curves from point to point, each drawn in towards the centre. */
function starPath([x, y, radius]: Star): string {
  const waist = 0.18 * radius;
  return `M${x} ${y - radius} Q${x + waist} ${y - waist} ${x + radius} ${y} Q${x + waist} ${y + waist} ${x} ${y + radius} Q${x - waist} ${y + waist} ${x - radius} ${y} Q${x - waist} ${y - waist} ${x} ${y - radius}Z`;
}

const Sparkles = ({ stars }: { stars: Star[] }) => (
  <svg
    aria-hidden
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={1.8}
    strokeLinejoin="round"
  >
    <path d={stars.map(starPath).join("")} />
  </svg>
);

export const TIER_ICONS: Record<ModelTier, ReactNode> = {
  fast: <Sparkles stars={[[12, 12, 9]]} />,
  quality: (
    <Sparkles
      stars={[
        [9.5, 14, 8],
        [18.5, 5.5, 4],
      ]}
    />
  ),
  ultimate: (
    <Sparkles
      stars={[
        [9, 12, 7.5],
        [18.5, 5, 3.8],
        [18.5, 19, 3.5],
      ]}
    />
  ),
};

const Picture = ({ children }: { children: ReactNode }) => (
  <svg
    aria-hidden
    viewBox="0 0 88 56"
    width={88}
    strokeLinecap="round"
    strokeLinejoin="round"
    className="shrink-0"
  >
    <rect width="88" height="56" rx="10" className="fill-accent-soft" />
    <rect x="16" y="11" width="56" height="34" rx="5" className="fill-raised stroke-accent-line" />
    {children}
  </svg>
);

export const SECTION_PICTURES = {
  text: (
    <Picture>
      <path d="M24 21h26M24 28h32M24 35h18" strokeWidth={2.5} className="stroke-line-strong" />
      <path d={starPath([69, 14, 9])} className="fill-accent" />
    </Picture>
  ),
  image: (
    <Picture>
      <circle cx="59" cy="21" r="4" className="fill-accent-line" />
      <path d="m23 39 13-16 9 10 5-5 12 11z" strokeWidth={2} className="fill-accent stroke-accent" />
    </Picture>
  ),
  video: (
    <Picture>
      <path d="m40 18 11 6.5-11 6.5z" strokeWidth={2} className="fill-accent stroke-accent" />
      <path d="M24 38h40" strokeWidth={2.5} className="stroke-line-strong" />
      <path d="M24 38h16" strokeWidth={2.5} className="stroke-accent" />
    </Picture>
  ),
};
