import type { ReactNode } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import {
  cancelRender,
  continueRender,
  delayRender,
  Easing,
  interpolate,
  isRenderReady,
  resetDelayRenderState,
  Sequence,
  Series,
  spring,
  StoryboardProvider,
  useCurrentFrame,
  useSequenceDuration,
  waitForRenderReady,
  type InterpolateOptions,
} from "./index.ts";

test.each<[number, number[], number[], InterpolateOptions | undefined, number]>([
  [5, [0, 10], [0, 100], undefined, 50],
  [-5, [0, 10], [0, 100], undefined, 0],
  [15, [0, 10], [0, 100], undefined, 100],
  [-5, [0, 10], [0, 100], { extrapolateLeft: "identity" }, -5],
  [15, [0, 10], [0, 100], { extrapolateRight: "identity" }, 15],
  [-5, [0, 10, 20], [0, 100, 0], undefined, 0],
  [15, [0, 10, 20], [0, 100, 0], undefined, 50],
  [25, [0, 10, 20], [0, 100, 0], undefined, 0],
  // A repeated point is a step, and the point itself belongs to what lies before.
  [10, [0, 10, 10, 20], [0, 1, 5, 6], undefined, 1],
  [10.5, [0, 10, 10, 20], [0, 1, 5, 6], undefined, 5.05],
  // Only "extend" passes its edge through the easing.
  [15, [0, 10], [0, 100], { easing: () => 0.5 }, 50],
  [15, [0, 10], [0, 100], { easing: () => 0.5, extrapolateRight: "clamp" }, 100],
])("interpolate(%d, %j, %j, %j)", (input, inputRange, outputRange, options, expected) => {
  expect(interpolate(input, inputRange, outputRange, options)).toBeCloseTo(expected, 12);
});

test.each([
  ["out(cubic)", Easing.out(Easing.cubic), 0.5, 0.875],
  ["inOut(quad), first half", Easing.inOut(Easing.quad), 0.25, 0.125],
  ["inOut(quad), second half", Easing.inOut(Easing.quad), 0.75, 0.875],
  ["bezier, as CSS's ease", Easing.bezier(0.25, 0.1, 0.25, 1), 0.3, 0.51331516],
  ["bezier, as CSS's ease-in-out", Easing.bezier(0.42, 0, 0.58, 1), 0.7, 0.81260409],
  ["bezier past its end", Easing.bezier(0.25, 0.1, 0.25, 1), 1.2, 1],
])("Easing.%s", (_name, easing, progress, expected) => {
  expect(easing(progress)).toBeCloseTo(expected, 5);
});

test.each([
  [{ frame: 0, fps: 30 }, 0],
  [{ frame: -3, fps: 30, from: 7 }, 7],
  [{ frame: 30, fps: 30 }, 1.0021067758686795],
  [{ frame: 2.7, fps: 30 }, 0.2839506172839506],
  [{ frame: 10, fps: 30 }, 1.1286015435515309],
  [{ frame: 10, fps: 60, config: { damping: 18, stiffness: 120 } }, 0.6604662768209454],
  [{ frame: 13, fps: 25, from: 100, to: -20, config: { mass: 2 } }, -48.14928660520751],
  [{ frame: 12, fps: 30, config: { overshootClamping: true } }, 1],
  [{ frame: 10, fps: 30, durationInFrames: 11 }, 1.1286015435515309],
  [{ frame: 11, fps: 30, durationInFrames: 11 }, 1],
  [{ frame: 0, fps: 30, durationInFrames: 0 }, 1],
])("spring(%j)", (options, expected) => {
  expect(spring(options)).toBe(expected);
});

const config = { id: "test", fps: 30, width: 100, height: 100, durationInFrames: 30 };
const drawn = (frame: number, children: ReactNode) =>
  renderToStaticMarkup(
    <StoryboardProvider frame={frame} config={config}>
      {children}
    </StoryboardProvider>,
  );
function Clock() {
  return `${useCurrentFrame()}/${useSequenceDuration()}`;
}

test("a sequence shifts time, ends, and lets its content inherit the rest of its parent's length", () => {
  const at = (frame: number, durationInFrames?: number) =>
    drawn(
      frame,
      <Sequence from={10} durationInFrames={durationInFrames} layout="none">
        <Clock />
      </Sequence>,
    );
  expect([9, 10, 14, 15].map((frame) => at(frame, 5))).toEqual(["", "0/5", "4/5", ""]);
  expect([at(29), at(29, Infinity)]).toEqual(["19/20", "19/20"]);
  expect(drawn(29, <Sequence from={NaN}>Never</Sequence>)).toBe("");
});

test("a series plays its members in turn, with offsets, and takes nothing else", () => {
  const series = (
    <Series>
      <Series.Sequence durationInFrames={10} layout="none">
        <Clock />,
      </Series.Sequence>
      {null}
      {[8, 9].map((length) => (
        <Series.Sequence key={length} durationInFrames={length} offset={-5} layout="none">
          <Clock />,
        </Series.Sequence>
      ))}
    </Series>
  );
  expect([4, 5, 9, 12, 16, 17].map((frame) => drawn(frame, series))).toEqual([
    "4/10,",
    "5/10,0/8,",
    "9/10,4/8,1/9,",
    "7/8,4/9,",
    "8/9,",
    "",
  ]);
  expect(() => drawn(0, <Series>{<>{series.props.children}</>}</Series>)).toThrow(
    "Series children must be Series.Sequence elements",
  );
});

test("a frame waits for every handle, until a time-out or a cancellation", async () => {
  const [logo, font] = [delayRender("logo"), delayRender("font")];
  const ready = waitForRenderReady();
  continueRender(logo);
  continueRender(logo);
  await expect(waitForRenderReady({ timeoutMs: 5 })).rejects.toThrow(
    "delayRender timed out after 5ms. Pending: font",
  );
  continueRender(font);
  await ready;

  delayRender();
  const cancelled = waitForRenderReady();
  cancelRender("stop");
  await expect(cancelled).rejects.toThrow("stop");
  await expect(waitForRenderReady()).rejects.toThrow("stop");
  resetDelayRenderState();
  expect(isRenderReady()).toBe(true);
});

test.each([
  [10, { damping: 18, stiffness: 120 }],
  [30, { damping: 200 }],
  [24, { stiffness: 4000, mass: 0.5 }],
])("a spring comes to rest at %i frames a second with %j", (fps, config) => {
  const positions = Array.from({ length: 20 * fps }, (_, frame) => spring({ frame, fps, config }));
  expect(Math.max(...positions.map(Math.abs))).toBeLessThan(2);
  expect(positions.at(-1)).toBeCloseTo(1);
});
