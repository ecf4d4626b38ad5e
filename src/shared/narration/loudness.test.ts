import { expect, test } from "vitest";
import { loudnessOf, parseLoudnorm, truePeakOf } from "./loudness.ts";

const block = (loudness: string) =>
  JSON.stringify({
    input_i: loudness,
    input_tp: "-3.1",
    input_lra: "4",
    input_thresh: "-30",
    target_offset: "0.1",
  });

test("the last measurement counts, and silence has no level", () => {
  const measured = parseLoudnorm(`[loudnorm] ${block("-20")}\nsize=N/A\n${block("-69.9")}\n`);
  expect([loudnessOf(measured), truePeakOf(measured)]).toEqual([-69.9, -3.1]);
  expect(["-75.0", "-inf"].map((level) => loudnessOf(parseLoudnorm(block(level))))).toEqual([null, null]);
});

test.each(["", "} {", block(""), '{"input_i":"-20"}'])(
  "output without a measurement is refused: %s",
  (text) => {
    expect(() => parseLoudnorm(text)).toThrow("Couldn't measure the loudness of this recording.");
  },
);
