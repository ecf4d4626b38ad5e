import { clamp } from "../../../../src/shared/base/numbers.ts";
import { clampView, type RangeLimits, type VisibleRange } from "../view/visible-range.ts";

/** The thumb stays wide enough to take hold of, however short the range. */
export const NAVIGATOR_MIN_THUMB_PX = 40;

/** The thumb on the navigator's bar, in pixels. One that had to be widened keeps to the middle of its range. */
export function thumbRect({
  view,
  total,
  trackPx,
  minThumbPx = NAVIGATOR_MIN_THUMB_PX,
}: {
  view: VisibleRange;
  total: number;
  trackPx: number;
  minThumbPx?: number;
}): { left: number; width: number } {
  const span = Math.max(1, total);
  const bar = Math.max(0, trackPx);
  const width = Math.min(bar, Math.max(minThumbPx, (view.visible / span) * bar));
  const centre = ((view.start + view.visible / 2) / span) * bar;
  return { left: clamp(centre - width / 2, 0, bar - width), width };
}

/** The thumb's whole way is the range's whole way, also for a thumb that was widened. */
export function viewFromPanDrag({
  startView,
  dxPx,
  trackPx,
  minThumbPx,
  ...limits
}: RangeLimits & {
  startView: VisibleRange;
  dxPx: number;
  trackPx: number;
  minThumbPx?: number;
}): VisibleRange {
  const { width } = thumbRect({ view: startView, total: limits.total, trackPx, minThumbPx });
  const way = Math.max(0, Math.max(1, limits.total) - startView.visible);
  const start = startView.start + (dxPx / Math.max(1, trackPx - width)) * way;
  return clampView({ view: { start, visible: startView.visible }, ...limits });
}

/** One end follows the pointer and the other stays; symmetric, both move and the middle stays. */
export function viewFromEdgeDrag({
  startView,
  edge,
  pointerFrame,
  symmetric,
  ...limits
}: RangeLimits & {
  startView: VisibleRange;
  edge: "start" | "end";
  pointerFrame: number;
  symmetric: boolean;
}): VisibleRange {
  const span = Math.max(1, limits.total);
  const least = Math.min(span, limits.minVisible);
  const pointer = clamp(pointerFrame, 0, span);
  const [start, end] = [startView.start, startView.start + startView.visible];
  if (symmetric) {
    const centre = (start + end) / 2;
    const half = Math.max(least / 2, edge === "start" ? centre - pointer : pointer - centre);
    return clampView({ view: { start: centre - half, visible: 2 * half }, ...limits });
  }
  const [from, to] =
    edge === "start" ? [Math.min(pointer, end - least), end] : [start, Math.max(pointer, start + least)];
  return clampView({ view: { start: from, visible: to - from }, ...limits });
}

export function frameAtTrackPx({ px, trackPx, total }: { px: number; trackPx: number; total: number }) {
  const bar = Math.max(1, trackPx);
  return (clamp(px, 0, bar) / bar) * Math.max(1, total);
}
