/*
 * Pins how a typed size becomes a format, and in which order a list of formats is refused before
 * it is stored.
 */
import { expect, it } from "vitest";
import { customFormat, validateFormats } from "./formats.ts";

// 1281 / 2 rounds to 641, giving 1282; 721 gives 722. Their divisor 2 leaves 641:361.
it.each([
  [1281, 721, { id: "1282x722", aspectRatio: "641:361", width: 1282, height: 722 }],
  [2560, 1080, { id: "2560x1080", aspectRatio: "64:27", width: 2560, height: 1080 }],
  [1080, 1920, { id: "9x16", aspectRatio: "9:16", width: 1080, height: 1920 }],
])("names the format of %d by %d", (width, height, format) => {
  expect(customFormat(width, height)).toEqual(format);
});

it("checks formats in their order, and sizes before rounding them", () => {
  const format = (width: number, id = "a") => ({ id, aspectRatio: "?", width, height: 500, label: "extra" });
  expect(validateFormats([format(240.5)])).toEqual([{ id: "a", aspectRatio: "?", width: 241, height: 500 }]);
  const refused = (formats: ReturnType<typeof format>[], message: string) =>
    expect(() => validateFormats(formats)).toThrow(message);
  refused([], "A video needs at least one format.");
  refused([format(7680.4)], "Invalid size 7680.4×500. Use 240–7680 pixels.");
  // The repeated id throws at the second format, before the third one's NaN is looked at.
  refused([format(300), format(300), format(NaN)], "Duplicate format: a");
});
