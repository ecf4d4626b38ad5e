/*
 * Pins the numbers and pixels drawn from a seed, so that a change to the hash, the generator or
 * the painting which would alter existing pictures fails here.
 */
import { expect, test } from "vitest";
import { hashSeed, splitmix32 } from "../../../../src/shared/base/random.ts";
import { colorsFor, grain, orbPixels, type ColourPair } from "./paint.ts";

test("a seed always gives the same numbers", () => {
  // For "abc" the hash is 96354, and 96354 % 8 = 2 picks the third pair.
  expect(["", "a", "abc", "narrator"].map((seed) => colorsFor(seed)[0])).toEqual([
    "#FF0073",
    "#5B7CFA",
    "#F29C4B",
    "#5B7CFA",
  ]);
  expect(["abc", "narrator"].map(hashSeed)).toEqual([440920331, 1216193792]);
  expect(hashSeed("😀")).toBe(hashSeed("\ud83d"));
  const draw = splitmix32(hashSeed("abc"));
  for (const expected of [0.294393, 0.611933, 0.878078]) expect(draw()).toBeCloseTo(expected, 5);
  expect(grain(0, 0)).toBe(-0.5);
});

test("and the same pixels", () => {
  const pixel = (colors: ColourPair, x: number, y: number) => [
    ...orbPixels({ colors, seed: "narrator" })
      .subarray((y * 160 + x) * 4)
      .subarray(0, 4),
  ];
  const blue = colorsFor("narrator");
  // The corner lies outside the circle and is never painted. The left edge is partly faded: (1 -
  // 0.99377) / 0.015 * 255 is about 106.
  expect(pixel(blue, 0, 0)).toEqual([0, 0, 0, 0]);
  expect(pixel(blue, 80, 80)).toEqual([89, 113, 184, 255]);
  expect(pixel(blue, 0, 80)[3]).toBe(106);
  expect(pixel(["#f80", "no colour"], 80, 80)).toEqual(pixel(["#ff8800", "#000000"], 80, 80));
});
