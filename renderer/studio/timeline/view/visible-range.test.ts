import { expect, test } from "vitest";
import { thumbRect, viewFromEdgeDrag, viewFromPanDrag } from "../navigator/thumb.ts";
import {
  clampView,
  edgeScrollSpeed,
  minVisibleFrames,
  viewCenteredOn,
  zoomViewAround,
} from "./visible-range.ts";

const limits = { total: 1000, minVisible: 10 };
const range = (start: number, visible: number) => ({ start, visible });

test("a range never leaves the timeline", () => {
  const cases = [
    [range(-5, NaN), 0, 10, range(0, 1)],
    [range(950, 100), 1000, 10, range(900, 100)],
    [range(10, 5), 1000, 10, range(10, 10)],
    [range(10, 5), 6, 10, range(0, 6)],
  ] as const;
  for (const [view, total, minVisible, expected] of cases) {
    expect(clampView({ view, total, minVisible })).toEqual(expected);
  }
  expect(viewCenteredOn({ view: range(0, 200), frame: 950, ...limits })).toEqual(range(800, 200));
  expect([1000, 200].map((lanePx) => minVisibleFrames({ lanePx, fps: 30 }))).toEqual([12.5, 7.5]);
});

test("zooming keeps the anchor in place, as far as the ends allow", () => {
  const cases = [
    [range(0, 300), 1.5, 150, range(50, 200)],
    [range(900, 100), 1 / 1.5, 950, range(850, 150)],
    [range(100, 12), 1.5, 106, range(101, 10)],
    [range(100, 200), 0, 150, range(100, 200)],
  ] as const;
  for (const [view, factor, anchor, expected] of cases) {
    const { start, visible } = zoomViewAround({ view, factor, anchor, ...limits });
    expect([start, visible]).toEqual([expect.closeTo(expected.start), expect.closeTo(expected.visible)]);
  }
});

test("the navigator's thumb stands for the range, and dragging it or its ends changes that", () => {
  const bar = { trackPx: 200, total: 1000 };
  expect(thumbRect({ view: range(0, 100), ...bar })).toEqual({ left: 0, width: 40 });
  expect(thumbRect({ view: range(500, 250), ...bar })).toEqual({ left: 100, width: 50 });
  // Over its whole way a widened thumb takes the range to the last page.
  expect(viewFromPanDrag({ startView: range(0, 100), dxPx: 80, ...bar, ...limits })).toEqual(range(450, 100));
  expect(viewFromPanDrag({ startView: range(0, 100), dxPx: 160, ...bar, ...limits })).toEqual(
    range(900, 100),
  );

  const drag = (edge: "start" | "end", pointerFrame: number, symmetric = false) =>
    viewFromEdgeDrag({ startView: range(100, 200), edge, pointerFrame, symmetric, ...limits });
  expect(drag("end", 500)).toEqual(range(100, 400));
  expect(drag("start", 295)).toEqual(range(290, 10));
  expect(drag("end", 260, true)).toEqual(range(140, 120));
});

test("the lanes scroll faster the farther a scrub is pulled past their edge", () => {
  const at = (pointerX: number) => edgeScrollSpeed({ pointerX, left: 0, right: 1000, zonePx: 40 });
  expect([at(500), at(40), at(0), at(1000), at(-2000)]).toEqual([0, 0, -900, 900, -2000]);
  expect(at(970)).toBeGreaterThan(0);
  expect(at(990)).toBeGreaterThan(at(970));
});
