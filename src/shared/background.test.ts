import { expect, test } from "vitest";
import {
  backgroundRequestOf,
  backgroundUrl,
  describeBackground,
  originalMediaPath,
  readBackground,
  readFileBackgrounds,
  resolveBackground,
  toBase64Url,
} from "./background.ts";

test.each([
  [
    { mode: "blur", blur: 250 },
    { mode: "blur", blur: 100 },
  ],
  [
    { mode: "blur", blur: Infinity, enabled: true },
    { mode: "blur", blur: 40 },
  ],
  [
    { mode: "blur", blur: "30", matte: { model: "" }, edges: {}, look: { depth: -5 }, extra: 1 },
    { mode: "blur", look: { depth: 0 } },
  ],
  [
    {
      mode: "replace",
      enabled: false,
      image: "  ",
      generation: { prompt: "", tier: "best", referenceTime: "5" },
    },
    {
      mode: "replace",
      enabled: false,
      generation: { kind: "enhance", prompt: "", tier: "high", referenceTime: 0, generatedAt: "" },
    },
  ],
  [{ mode: "Blur" }, null],
  [null, null],
])("%o is read as %o", (stored, effect) => {
  expect(readBackground(stored)).toEqual(effect);
});

test.each([
  [{ mode: "original" }, null, false],
  [{ mode: "blur", image: "old.png" }, "Background blurred", true],
  [{ mode: "replace", image: " " }, "Replace (no picture yet)", false],
  [{ mode: "replace", image: "a.png" }, "Background replaced", true],
  [{ mode: "enhance", image: "a.png", enabled: false }, "Background off", false],
])("%o is labelled %s", (stored, label, rendered) => {
  const effect = readBackground(stored);
  expect(describeBackground(effect)).toBe(label);
  expect(resolveBackground(effect) !== null).toBe(rendered);
});

test("only files of the workspace have effects", () => {
  const blur = { mode: "blur" };
  const stored = { "a/b.mp4": blur, "/a.mp4": blur, "../a.mp4": blur, "": blur, "c.mp4": { mode: "none" } };
  expect(readFileBackgrounds(stored)).toEqual({ "a/b.mp4": blur });
  expect(readFileBackgrounds([blur])).toEqual({});
});

test("an address carries footage and effect there and back", () => {
  const src = "assets/é a+b&c.mp4";
  const effect = resolveBackground(
    readBackground({ mode: "replace", image: "Büro.png", edges: { feather: 2 } }),
  )!;
  const url = backgroundUrl({ assetBase: "qx-media://w/", request: { src, effect } });
  expect(url).toMatch(
    /^qx-media:\/\/w\/\.qx-background\/[0-9a-z]+\.mp4\?src=assets%2F%C3%A9\+a%2Bb%26c\.mp4&e=[\w-]+$/,
  );
  expect(backgroundRequestOf(url)).toEqual({ src, effect });
  expect(backgroundRequestOf(url.replace("qx-media://w", "/"))).toEqual({ src, effect });
  expect(originalMediaPath(url)).toBe(src);
  expect(originalMediaPath("/assets/a.mp4")).toBe("assets/a.mp4");
});

test.each(['{"mode":"original"}', "{", "7"])("an address with %s in it is plain media", (json) => {
  expect(backgroundRequestOf(`.qx-background/x.mp4?src=a.mp4&e=${toBase64Url(json)}`)).toBeNull();
});
