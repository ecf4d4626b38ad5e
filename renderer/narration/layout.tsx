/** The small views that the window's screens are laid out with. */
import { Check, CircleAlert } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import type { NarrationStep } from "../../src/shared/narration/session.ts";
import { Badge, Banner, classes, Spinner } from "../shell/kit/index.ts";
import { sectionName } from "./texts.ts";

export const cardClass = "rounded-lg border border-line bg-raised shadow-low";
export const titleClass = "font-display text-xl font-semibold";

/** The column that a screen's content stands in. A button that the keyboard reaches stays clear of the pinned bar. */
export const Screen = ({ pinned, children }: { pinned?: ReactNode; children: ReactNode }) => (
  <div>
    {pinned}
    <div className="mx-auto flex max-w-240 flex-col gap-4 px-7 pt-5 pb-10 [&_button]:scroll-mt-16">
      {children}
    </div>
  </div>
);

interface SectionHeadingProps {
  step: NarrationStep;
  meta?: string;
  badge?: ReactNode;
  actions?: ReactNode;
}

export const SectionHeading = ({ step, meta, badge, actions }: SectionHeadingProps) => (
  <div className="flex items-center gap-2">
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-2.5">
        <h2 className={titleClass}>{sectionName(step)}</h2>
        {badge}
      </div>
      <p className="truncate text-sm text-muted tabular-nums">
        {`Read by ${step.speakerName}${meta ? ` · ${meta}` : ""}`}
      </p>
    </div>
    {actions}
  </div>
);

const PILL_TONES = { success: "success", info: "accent", muted: "neutral" } as const;

interface StatePillProps {
  tone: keyof typeof PILL_TONES;
  label: string;
  spinning?: boolean;
}

export const StatePill = ({ tone, label, spinning }: StatePillProps) => (
  <Badge tone={PILL_TONES[tone]}>
    {spinning ? <Spinner size={11} /> : tone === "success" && <Check size={11} strokeWidth={3} />}
    {label}
  </Badge>
);

export const Notice = ({ tone = "warn", children }: { tone?: "warn" | "error"; children: ReactNode }) => (
  <Banner tone={tone === "warn" ? "warning" : "danger"} icon={<CircleAlert />}>
    {children}
  </Banner>
);

interface PinnedBarProps {
  label: string;
  visible: boolean;
  children: ReactNode;
}

/** Lies over the top of the scrolling area, in place of controls that have scrolled away. */
export const PinnedBar = ({ label, visible, children }: PinnedBarProps) => (
  <div className="sticky top-0 z-20 h-0">
    <div
      role="group"
      aria-label={label}
      aria-hidden={!visible}
      inert={!visible}
      className={classes(
        "flex h-14 items-center gap-3 border-b border-line bg-raised px-7 shadow-low transition-[opacity,translate] duration-200",
        !visible && "pointer-events-none -translate-y-2 opacity-0",
      )}
    >
      {children}
    </div>
  </div>
);

/** Whether an element has scrolled out of view upward, or under a bar of `margin` pixels. */
export function useScrolledPast(element: Element | null, margin = 56): boolean {
  const [isPast, setPast] = useState(false);
  useEffect(() => {
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, boundingClientRect, rootBounds } = entries.at(-1)!;
        setPast(!isIntersecting && boundingClientRect.top < (rootBounds?.top ?? 0));
      },
      { root: scrollContainer(element), rootMargin: `-${margin}px 0px 0px 0px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [element, margin]);
  return isPast;
}

function scrollContainer({ parentElement: parent }: Element): Element | null {
  return !parent || /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : scrollContainer(parent);
}

export const scrollToMiddle = (element: Element | null) =>
  element?.scrollIntoView({ behavior: "smooth", block: "center" });

/** A share from 0 to 1 as a length in CSS. */
export const percent = (share: number) => `${share * 100}%`;

/** How far across an element the pointer is, from 0 at its left edge to 1 at its right. */
export function shareAt({ clientX }: { clientX: number }, element: Element): number {
  const { left, width } = element.getBoundingClientRect();
  return (clientX - left) / width;
}
