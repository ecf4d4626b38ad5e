import { clamp } from "../../../../src/shared/base/numbers.ts";

/**
 * Which frames the timeline shows, and how that changes. Every range that leaves this file lies within the timeline:
 * its right end never passes the last frame, and it never shows more than there is.
 */
export interface VisibleRange {
  /** The frame at the left end; fractions are usual. */
  start: number;
  /** How many frames lie across the view. */
  visible: number;
}

/** What a range may be: at most the timeline, at least the smallest stretch that zooming reaches. */
export interface RangeLimits {
  /** Length of the timeline in frames; an empty one counts as a single frame. */
  total: number;
  minVisible: number;
}

/** One step of the zoom keys and buttons. */
export const ZOOM_STEP = 1.5;

const spanOf = (total: number) => Math.max(1, total);
const finiteOr = (value: number, fallback: number) => (Number.isFinite(value) ? value : fallback);

export function clampView({ view, total, minVisible }: RangeLimits & { view: VisibleRange }): VisibleRange {
  const span = spanOf(total);
  const visible = clamp(finiteOr(view.visible, span), Math.min(span, minVisible), span);
  return { start: clamp(finiteOr(view.start, 0), 0, span - visible), visible };
}

export const fitView = ({ total }: { total: number }): VisibleRange => ({ start: 0, visible: spanOf(total) });

/** Half a frame short still counts as the whole timeline. */
export const isFitted = ({ view, total }: { view: VisibleRange; total: number }) =>
  view.visible >= spanOf(total) - 0.5;

/** The closest that zooming comes: so many pixels a frame, or so much time in view, whichever shows more. */
export const minVisibleFrames = ({
  lanePx,
  fps,
  maxPixelsPerFrame = 80,
  minSeconds = 0.25,
}: {
  lanePx: number;
  fps: number;
  maxPixelsPerFrame?: number;
  minSeconds?: number;
}) => Math.max(1, minSeconds * Math.max(1, fps), lanePx / maxPixelsPerFrame);

/** Above 1 zooms in. The anchor, a frame in view or not, keeps its place on the screen. */
export function zoomViewAround({
  view,
  factor,
  anchor,
  ...limits
}: RangeLimits & { view: VisibleRange; factor: number; anchor: number }): VisibleRange {
  const by = Number.isFinite(factor) && factor > 0 ? factor : 1;
  const { visible } = clampView({ view: { start: 0, visible: view.visible / by }, ...limits });
  const place = view.visible > 0 ? (anchor - view.start) / view.visible : 0.5;
  return clampView({ view: { start: anchor - place * visible, visible }, ...limits });
}

export const viewCenteredOn = ({
  view: { visible },
  frame,
  ...limits
}: RangeLimits & { view: VisibleRange; frame: number }) =>
  clampView({ view: { start: frame - visible / 2, visible }, ...limits });

/** A move that starts fast and ends slowly; `t` runs from 0 to 1. */
export function interpolateView({
  from,
  to,
  t,
}: {
  from: VisibleRange;
  to: VisibleRange;
  t: number;
}): VisibleRange {
  const eased = 1 - (1 - clamp(t, 0, 1)) ** 3;
  const between = (a: number, b: number) => a + (b - a) * eased;
  return { start: between(from.start, to.start), visible: between(from.visible, to.visible) };
}

/** Empty room after the last frame, in whole pixels. */
export const endRoomPx = ({ width }: { width: number }) => Math.round(clamp(width * 0.03, 24, 48));

/** How near an edge a scrub begins to scroll. */
export const edgeZonePx = ({ lanePx }: { lanePx: number }) => clamp(lanePx * 0.06, 24, 48);

/** Speeds in pixels a second: at the edge itself, and the most that pulling beyond it reaches. */
const EDGE_SCROLL_MAX_SPEED = 900;
const EDGE_SCROLL_SPEED_CAP = 2000;
/** Added speed for each pixel beyond the edge. */
const EDGE_SCROLL_OVERSHOOT_GAIN = 4;

/** Pixels a second, negative towards the start. It grows gently across a zone, then with the way past the edge. */
export function edgeScrollSpeed({
  pointerX,
  left,
  right,
  zonePx,
}: {
  pointerX: number;
  left: number;
  right: number;
  zonePx: number;
}): number {
  const [before, after] = [left + zonePx - pointerX, pointerX - (right - zonePx)];
  const depth = Math.max(before, after);
  if (!(depth > 0)) return 0;
  const speed =
    EDGE_SCROLL_MAX_SPEED * Math.min(1, depth / zonePx) ** 2 +
    EDGE_SCROLL_OVERSHOOT_GAIN * Math.max(0, depth - zonePx);
  return Math.min(EDGE_SCROLL_SPEED_CAP, speed) * (before > after ? -1 : 1);
}
