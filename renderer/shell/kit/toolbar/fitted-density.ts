import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

/** In the order in which they are tried. */
const DENSITIES = ["full", "compact", "condensed", "narrow"] as const;
export type Density = (typeof DENSITIES)[number];

/** The row's own measures, in pixels; the toolbar's styles hold the same. */
export const ROW = { end: 16, gap: 8, spacer: 8 };

/** What the row needs to show everything: its items, the gaps between them and the space at its ends. */
function neededWidth(row: HTMLElement): number {
  const items = [...row.children] as HTMLElement[];
  const widths = items.map((item) => {
    if ("spacer" in item.dataset) return ROW.spacer;
    const { width } = item.getBoundingClientRect();
    // A title that was cut short still asks for its whole text.
    return item.scrollWidth > item.clientWidth ? Math.max(width, item.scrollWidth) : width;
  });
  return widths.reduce((sum, width) => sum + width, 2 * ROW.end + ROW.gap * (items.length - 1));
}

/**
 * The widest density whose content fits the row. What each density needs is only known once it was laid out, so an
 * untried one is tried, and everything is measured afresh when the content changes. All of it happens before the
 * row is drawn: nobody sees a trial.
 */
export function useFittedDensity() {
  const ref = useRef<HTMLDivElement>(null);
  const [density, setDensity] = useState<Density>("full");
  const needs = useRef(new Map<Density, number>());

  const fit = () => {
    const row = ref.current;
    if (!row || row.getClientRects().length === 0) return;
    const need = neededWidth(row);
    const remembered = needs.current.get(density);
    if (remembered !== undefined && Math.abs(remembered - need) > 1) needs.current.clear();
    needs.current.set(density, need);
    const available = row.getBoundingClientRect().width;
    setDensity(
      DENSITIES.find((candidate) => (needs.current.get(candidate) ?? 0) <= available + 0.5) ?? "narrow",
    );
  };

  const latest = useRef(fit);
  useLayoutEffect(() => {
    latest.current = fit;
    fit();
  });

  useEffect(() => {
    const row = ref.current!;
    const widths = new Map<Element, number>();
    // Items are watched too: what stands in the toolbar changes without the toolbar being asked to draw.
    const observer = new ResizeObserver((entries) => {
      const changed = entries.filter(({ target, contentRect }) => {
        const same = widths.get(target) === contentRect.width;
        widths.set(target, contentRect.width);
        return !same;
      });
      if (changed.length > 0) flushSync(() => latest.current());
    });
    const watch = () => {
      for (const item of [row, ...row.children]) observer.observe(item);
    };
    const changes = new MutationObserver(watch);
    changes.observe(row, { childList: true });
    watch();
    return () => {
      observer.disconnect();
      changes.disconnect();
    };
  }, []);

  return { ref, value: density };
}
