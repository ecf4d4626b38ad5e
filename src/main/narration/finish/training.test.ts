import { expect, test } from "vitest";
import { parseNoiseFloor, trainingGains } from "./training.ts";

type Level = [loudness: number | null, peak: number | null];

// prettier-ignore
test.each<[string, Level[], number[]]>([
  ["are matched, then raised to the peak", [[-26, -12], [-14, -4]], [9, -3]],
  ["match by at most 30 dB up and 20 down", [[-60, -45], [5, 10]], [37, -13]],
  ["follow the others for a section without a loudness", [[null, null], [-20.1234, -1]], [-2.123, -2]],
  ["are none for silence", [[null, null]], [0]],
])("training gains %s", (_, levels, gains) => {
  expect(trainingGains(levels.map(([loudness, peak]) => ({ loudness, peak })))).toEqual(gains);
});

test.each([
  ["Noise floor dB: -50\n[astats] Noise floor dB: -61.25\n[astats] Noise floor count: 3", -61.25],
  ["Noise floor dB: -50\nNoise floor dB: -inf\n", null],
  ["Peak level dB: -3", null],
])("the noise floor of %j is %s", (report, floor) => {
  expect(parseNoiseFloor(report)).toBe(floor);
});
