import { expect, test } from "vitest";
import { formatFlooredTimecode, rulerDecimalPlaces, rulerScale } from "./ruler.ts";

test.each([
  [30, [1, 2, 3, 5, 6, 10, 15, 30], [3, 2, 1, 2, 1, 2, 1, 0]],
  [24, [1, 2, 8, 12, 48], [3, 2, 2, 1, 0]],
  [25, [1, 5], [2, 1]],
])("at %s fps, steps of %j frames are labelled with %j decimals", (fps, steps, decimals) => {
  expect(steps.map((stepFrames) => rulerDecimalPlaces({ stepFrames, fps }))).toEqual(decimals);
});

test.each([
  [3, { major: 30, mid: 15, minor: 3 }],
  [10, { major: 10, mid: 5, minor: 1 }],
  [0.0001, { major: 216_000, mid: 0, minor: 108_000 }],
])("at %s pixels a frame the ticks stand at %o", (pixelsPerFrame, scale) => {
  expect(rulerScale({ fps: 30, pixelsPerFrame, endFrame: 900 })).toEqual(scale);
});

test.each([
  [{ frame: 1979, fps: 30 }, "1:05"],
  [{ frame: 3725, fps: 1 }, "1:02:05"],
  [{ frame: 1, fps: 30, decimals: 3 }, "0.033"],
  [{ frame: 95, fps: 30, stepFrames: 15 }, "3.2"],
  [{ frame: 3725.5, fps: 1, decimals: 1 }, "1:02:05.5"],
  [{ frame: NaN, fps: 30 }, "0:00"],
  [{ frame: 5, fps: 0 }, "0:00"],
])("%o is labelled %s", (tick, label) => {
  expect(formatFlooredTimecode(tick)).toBe(label);
});
