/*
 * Checks the pixel operations against values worked out by hand, from single blurs and resizes up
 * to whole composited frames. Small helpers turn lists of numbers or functions of position into
 * planes and packed bytes, so that an expectation can be read off its input. The frame tests share
 * one synthetic picture, with a person on the left, a room on the right and one mixed column
 * between.
 */
import { describe, expect, test } from "vitest";
import { averageStats, colourStats, prepareBackground } from "./background-picture.ts";
import { compositeFrame, correctAlpha, levelsFor, lowBackground, shapeMatte } from "./compositor.ts";
import { medianPlate, paintOut } from "./empty-room.ts";
import {
  boxBlur,
  clampByte,
  dilate,
  divide,
  downscale,
  fillHoles,
  gaussianBlur,
  planesToRgb,
  resize,
  rgbToPlanes,
} from "./image-ops.ts";
import { guidedUpsample, MatteStabiliser } from "./matte-refine.ts";
import { perChannel, scratch, type Plane } from "./plane.ts";

const paint = (width: number, height: number, at: (x: number, y: number) => number): Plane => ({
  data: Float32Array.from({ length: width * height }, (_, i) => at(i % width, Math.floor(i / width))),
  width,
  height,
});
const row = (...values: number[]) => paint(values.length, 1, (x) => values[x]!);
const column = (...values: number[]) => paint(1, values.length, (_, y) => values[y]!);
/**
 * A value passes when it is off by less than half of 10 to the power of −digits. A negative count
 * loosens this: −1.2 lets bytes differ by about 7.9 levels.
 */
const near = (values: readonly number[], digits = 5) => values.map((value) => expect.closeTo(value, digits));
const rgb = (width: number, height: number, at: (x: number, y: number) => readonly number[]) =>
  planesToRgb(perChannel((channel) => paint(width, height, (x, y) => at(x, y)[channel]! / 255)));

// Rows and columns are blurred by separate loops, so the same cases and numbers run in both
// directions. `size` gives the width and height for a line of some length.
describe.each([
  ["along a row", row, (length: number): [number, number] => [length, 1]],
  ["down a column", column, (length: number): [number, number] => [1, length]],
])("%s", (_, line, size) => {
  // The 1 sits four pixels from either end. Three boxes of radius 1 spread it by three and miss
  // the border; with radius 2 the cut windows count too.
  const peak = line(0, 0, 0, 0, 1, 0, 0, 0, 0);
  const threeBoxes = (r: number) => [...boxBlur(boxBlur(boxBlur(peak, r), r), r).data];
  // Sigma 1.9 gives a radius of (√15.44 − 1) / 2 ≈ 1.46, rounded to 1; sigma 2 gives 1.56, rounded
  // to 2. Reducing 3, 0, 6 to two pixels makes each cover 1.5 source pixels: 3 / 1.5 = 2 and 6 /
  // 1.5 = 4. The 9s are holes, so they must not leak into the fill.
  test.each<[string, Plane, number[]]>([
    ["a box of 0.49 copies", boxBlur(line(0, 1), 0.49), [0, 1]],
    ["a box of 0.5 blurs", boxBlur(peak, 0.5), [0, 0, 0, 1 / 3, 1 / 3, 1 / 3, 0, 0, 0]],
    ["a box is cut at the border", boxBlur(line(1, 0, 0), 1), [1 / 2, 1 / 3, 0]],
    ["a wide box gives the mean", boxBlur(line(1, 0, 0, 1), 9), [0.5, 0.5, 0.5, 0.5]],
    ["sigma 0.29 copies", gaussianBlur(peak, 0.29), [...peak.data]],
    ["sigma 1.9 has radius 1", gaussianBlur(peak, 1.9), threeBoxes(1)],
    ["sigma 2 has radius 2", gaussianBlur(peak, 2), threeBoxes(2)],
    ["enlarging repeats the border", resize(line(0, 1), ...size(4)), [0, 0.25, 0.75, 1]],
    ["resizing lines centres up", resize(line(0, 1, 2, 3), ...size(2)), [0.5, 2.5]],
    ["reducing averages areas", downscale(line(3, 0, 6), ...size(2)), [2, 4]],
    ["reducing to a larger size enlarges", downscale(line(0, 1), ...size(4)), [0, 0.25, 0.75, 1]],
    ["dilating passes over the threshold itself", dilate(line(0.5, 0, 0, 0, 0, 0.6), 2), [0, 0, 0, 1, 1, 1]],
    ["a tiny divisor falls back", divide(line(1, 1), line(1e-4, 2), line(7, 7)), [7, 0.5]],
    [
      "holes take the colour around",
      fillHoles([line(0.3, 9, 9, 9, 9)], line(1, 0, 0, 0, 0))[0]!,
      Array(5).fill(0.3),
    ],
    ["known pixels stay", fillHoles([line(0.1, 0.9, 0.4)], line(1, 1, 1))[0]!, [0.1, 0.9, 0.4]],
    ["nothing known is black", fillHoles([line(1, 1)], line(0, 0))[0]!, [0, 0]],
    ["tightening cuts off the faint", shapeMatte(line(0.035, 1), { feather: 0, tighten: 1 }), [0, 1]],
    ["loosening fills up", shapeMatte(line(0.325, 0.65), { feather: 0, tighten: -10 }), [0.5, 1]],
  ])("%s", (_name, plane, values) => expect([...plane.data]).toEqual(near(values)));
});

test("bytes are rounded and clamped", () => {
  expect([0.5, 1.2, -0.1, NaN].map(clampByte)).toEqual([128, 255, 0, 0]);
});

// In the first case 0.9 is far from both 0.5 and 0.6, which agree, so it becomes 0.55 and is then
// held: 0.55 + 0.8 × (0.5 − 0.55) = 0.51. A luma step of 0.0175 is half the motion limit, which
// cuts the pull to 0.8 × 0.5² = 0.2. A stability of 1e-6 keeps the repair on with next to no hold.
test.each([
  ["repairs flicker, then holds", 100, 0, [0.5, 0.9, 0.6], [0.5, 0.51, 0.528]],
  ["repairs nothing between frames that disagree", 1e-6, 0, [0.2, 0.9, 0.5], [0.2, 0.9, 0.5]],
  ["follows a step slowly", 250, 0, [0, 1, 1, 1], [0, 0.2, 0.36, 0.488]],
  ["follows faster at half the stability", 50, 0, [0, 1, 1, 1], [0, 0.6, 0.84, 0.936]],
  ["holds less where something moves", 100, 0.0175, [0, 1, 1], [0, 0.8, 0.96]],
  ["lets go of what moves fast", 100, 0.04, [0, 1, 1], [0, 1, 1]],
  ["does nothing at 0", 0, 0, [0.5, 0.9, 0.5], [0.5, 0.9, 0.5]],
])("the stabiliser %s, a frame late", (_, stability, lumaStep, mattes, steadied) => {
  const stabiliser = new MatteStabiliser(stability);
  const out = mattes.map((matte, frame) => stabiliser.push(row(matte), row(frame * lumaStep)));
  // The first flush hands out the pending frame and the second finds none. The first push has
  // nothing to return either, hence undefined at both ends.
  out.push(stabiliser.flush(), stabiliser.flush());
  expect(out.map((plane) => plane?.data[0])).toEqual([undefined, ...near(steadied), undefined]);
});

test("an enlarged matte's soft edge snaps to the picture's edge, and the rest stays exact", () => {
  // The matte's ramp reaches one half in its pixel 16, whose centre falls at 16.5 × 4 = 66, right
  // on the picture's edge. Plain enlargement rises by 0.0625 between columns 65 and 66, so the
  // guided one must rise by over 0.31.
  const luma = paint(128, 8, (x) => (x < 66 ? 0.1 : 0.9));
  const alpha = paint(32, 2, (x) => Math.max(0, Math.min(1, (x - 14) / 4)));
  const { data } = guidedUpsample({ alpha, lowLuma: downscale(luma, 32, 2), luma });
  const plain = resize(alpha, 128, 8).data;
  expect(data[66]! - data[65]!).toBeGreaterThan(5 * (plain[66]! - plain[65]!));
  expect([data[0], data[30], data[100], data[127]]).toEqual([0, 0, 1, 1]);
});

test.each([
  [1920, 1080, [480, 270, 960, 540]],
  [1280, 720, [427, 240, 1280, 720]],
  [3840, 2160, [480, 270, 960, 540]],
  [1080, 1920, [154, 274, 270, 480]],
  [4, 404, [8, 404, 8, 404]],
])("the grids of %i × %i", (width, height, sides) => {
  expect(Object.values(levelsFor(width, height))).toEqual(sides);
});

// A red of 0.2 against the person's 1 implies an alpha of 0.2, and the expected 0.35 is 0.8 moved
// three quarters of the way there. At half trust it moves three eighths of the way to 0, which
// gives 0.5.
test.each([
  ["falls towards what the colours imply", 0.8, 0.2, 1, 0.35],
  ["never rises", 0.1, 0.9, 1, 0.1],
  ["stays between similar colours", 0.8, 0, 0.09, 0.8],
  ["is half trusted at a difference of 0.2", 0.8, 0, 0.2, 0.5],
])("an edge's alpha %s", (_, alpha, red, personRed, corrected) => {
  expect(correctAlpha(alpha, red, 0, 0, personRed, 0, 0, 0, 0, 0)).toBeCloseTo(corrected);
});

describe("a frame", () => {
  // So high that both grids are coarser than it.
  const [width, height] = [64, 1080];
  const [PERSON, ROOM, PICTURE] = [
    [240, 40, 40],
    [20, 200, 20],
    [0, 0, 250],
  ] as const;
  const share = (x: number) => (x < 32 ? 1 : x === 32 ? 0.5 : 0);
  const frame = rgb(width, height, (x) =>
    PERSON.map((level, c) => level * share(x) + ROOM[c]! * (1 - share(x))),
  );
  const picture = rgbToPlanes(
    rgb(width, height, () => PICTURE),
    width,
    height,
  );
  const PLAIN = { mode: "blur", blur: 40, feather: 0, tighten: 0, cleanColour: false, lightWrap: 0 } as const;

  function composite(settings: object, background: typeof picture | null, matte = share) {
    const alpha = paint(width, height, matte);
    const backgroundLow = background && lowBackground(background);
    const all = {
      frame,
      width,
      height,
      alpha,
      background,
      backgroundLow,
      settings: { ...PLAIN, ...settings },
    };
    const out = compositeFrame(all);
    // Nothing that earlier work has left in the reused memory shows.
    scratch(() => resize(row(NaN), 4 * width, 4 * height));
    // The resize has left NaN at the start of the arena, so a scratch plane that is read before it
    // is written could change these bytes.
    expect(Buffer.compare(compositeFrame(all), out)).toBe(0);
    return (x: number) => [...out.subarray((500 * width + x) * 3, (500 * width + x + 1) * 3)];
  }

  test("keeps the person's bytes, and puts the picture behind", () => {
    const at = composite({}, picture);
    // Column 32 of the frame is (130, 120, 30). Half of that and half of the picture make 65, 60
    // and (30 + 250) / 2 = 140.
    expect([at(31), at(32), at(33)]).toEqual([PERSON, [65, 60, 140], PICTURE]);
    expect(composite({ lightWrap: 100, cleanColour: true }, picture, () => 1)(40)).toEqual(ROOM);
  });

  test("blurs the room without the person's colour", () => {
    expect(composite({ blur: 100 }, null)(36)).toEqual(near(ROOM, -1.2));
  });

  test("takes the old room's colour off the edge", () => {
    // Half person and half picture, with none of the room's green: the blue is (40 + 250) / 2 =
    // 145.
    expect(composite({ cleanColour: true }, picture)(32)).toEqual(near([120, 20, 145], -1.2));
  });

  test("lets the picture's light fall on the person's edge alone", () => {
    const at = composite({ lightWrap: 100 }, picture);
    expect(at(30)[2]).toBeGreaterThan(60);
    expect([at(5), at(60)]).toEqual([PERSON, PICTURE]);
  });
});

test("a picture moves towards the room's light, and is left alone when nothing is asked", () => {
  const image = perChannel(() => row(0.1, 0.3));
  const room = averageStats([
    colourStats(perChannel(() => row(0.2, 1))),
    colourStats(perChannel(() => row(0.4, 1))),
  ])!;
  expect([room.mean[0], room.std[0]]).toEqual(near([0.65, 0.35]));
  // The image starts at a mean of 0.2, which is 0.45 below the room's; 0.24 of that gap is closed.
  const matched = colourStats(prepareBackground({ image, room, depth: 0, matchLight: 40 }));
  expect([matched.mean[1], matched.std[1]]).toEqual(near([0.2 + 0.24 * 0.45, 0.1087], 3));
  expect(prepareBackground({ image, room: null, depth: 100, matchLight: 100 })).toBe(image);
  expect(colourStats(image, row(0, 0.49))).toEqual({ mean: [0.5, 0.5, 0.5], std: [0.2, 0.2, 0.2] });
  expect(averageStats([])).toBeNull();
});

// The fifth sample is free nowhere, so its 99s must not count. Red is then 10, 20, 30, 40 with
// upper median 30, green gives 3, and blue, 0, 0, 255, 255, gives 255: a colour that no single
// sample has.
test("a plate takes each channel's upper median where the room is free, if 99 % of it is seen", () => {
  const samples = (hidden: number) =>
    [
      [10, 4, 255],
      [40, 3, 0],
      [30, 2, 255],
      [20, 1, 0],
      [99, 99, 99],
    ].map((colour, index) => ({
      frame: rgb(100, 1, () => colour),
      free: Uint8Array.from({ length: 100 }, (_, x) => (index === 4 || x < hidden ? 0 : 255)),
    }));
  expect(medianPlate(samples(1), 100, 1)).toEqual({ coverage: 0.99, plate: rgb(100, 1, () => [30, 3, 255]) });
  expect(medianPlate(samples(2), 100, 1)).toEqual({ coverage: 0.98, plate: null });
});

test("the person is painted out with a margin", () => {
  const frame = rgb(40, 4, (x) => (Math.abs(x - 20) <= 4 ? [255, 0, 0] : [0, 90, 180]));
  // The matte is faint and ends two columns before the red does, so the margin has to cover the
  // rest.
  const alpha = paint(40, 4, (x) => (Math.abs(x - 20) <= 2 ? 0.1 : 0));
  expect(paintOut(frame, 40, 4, alpha)).toEqual(rgb(40, 4, () => [0, 90, 180]));
});
