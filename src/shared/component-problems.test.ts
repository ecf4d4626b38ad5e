/*
 * Checks which messages problemKey folds together: a number standing alone becomes 0, so frames
 * 12.5 and 9 share a key, while digits inside file names or addresses keep problems apart.
 */
import { expect, test } from "vitest";
import { problemKey } from "./component-problems.ts";

test.each([
  ["Frame 12.5 is past the end", "Frame 9 is past the end", true],
  ["Too far: -3px", "Too far: 4px", true],
  ["It was 1e-7.", "It was 2.", true],
  ["photo-1.jpg is missing", "photo-2.jpg is missing", false],
  ["https://a.example/1/b.png is on the web", "https://a.example/2/b.png is on the web", false],
])("%s, %s: one problem is %s", (one, other, isOne) => {
  const key = (message: string) => problemKey({ kind: "async", message });
  expect(key(one) === key(other)).toBe(isOne);
});
