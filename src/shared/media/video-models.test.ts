/*
 * Exercises the model catalogue through its helpers: snapping lengths, sizing frames, choosing
 * model and resolution, cleaning stored settings and printing the guide's table. The expected
 * values come from the real catalogue, so changing a model there can break them.
 */
import { expect, test } from "vitest";
import {
  frameDimensions,
  normaliseVideoDefaults,
  normaliseVideoSettings,
  resolveVideoSettings,
  snapDuration,
  videoModel,
  videoModelTable,
  videoResolution,
  type VideoSettings,
} from "./video-models.ts";

// 7.4 rounds to 7 but 7.5 to 8; 40 falls back to the longest, 15, and -2 is raised to 1, then to
// the shortest, 5.
test.each([
  ["minimax-h3-max", [3, 7.4, 7.5, 40, -2], [5, 7, 8, 15, 5]],
  ["veo-3.1-lite", [5, 9], [6, 8]],
])("%s makes %j seconds as %j", (id, wanted, made) => {
  expect(wanted.map((seconds) => snapDuration(videoModel(id)!, seconds))).toEqual(made);
});

test("clips have even sides, upright for portrait", () => {
  const resolution = videoResolution(videoModel("minimax-h3")!, "768p");
  // 768 × 16 / 9 is 1365.33, and the nearest even number is 1366.
  expect(frameDimensions(resolution, false)).toEqual({ width: 1366, height: 768 });
  expect(frameDimensions(resolution, true)).toEqual({ width: 768, height: 1366 });
});

const board = { videoDefaults: { model: "wan-3.0", resolution: "480p" } };

// The board's 480p is inherited only while its own model is used. An unavailable model counts as
// none, so the tier decides before the board does.
test.each<[string, { video?: VideoSettings; tier?: "fast" }, object, string, string]>([
  ["nothing chosen", {}, {}, "minimax-h3-max", "768p"],
  ["the video's defaults", {}, board, "wan-3.0", "480p"],
  ["the video's model named again", { video: { model: "wan-3.0" } }, board, "wan-3.0", "480p"],
  ["another model", { video: { model: "minimax-h3" } }, board, "minimax-h3", "2k"],
  ["a size that the model lacks", { video: { resolution: "2k" } }, board, "wan-3.0", "1080p"],
  [
    "a model that isn't offered",
    { video: { model: "flux-3-video" }, tier: "fast" },
    board,
    "veo-3.1-lite",
    "720p",
  ],
])("with %s", (_, item, onBoard, model, resolution) => {
  const resolved = resolveVideoSettings(item, onBoard);
  expect([resolved.model.id, resolved.resolution.id]).toEqual([model, resolution]);
});

test("stored settings keep only what holds a value", () => {
  expect(
    normaliseVideoSettings({ references: [" a.png ", 7, ""], duration: 0, endOnNextFrame: "true" }),
  ).toEqual({
    references: ["a.png"],
  });
  expect(normaliseVideoSettings({ model: " " })).toBeUndefined();
  // A resolution means nothing without its model, so it is dropped too.
  expect(normaliseVideoDefaults({ resolution: "720p" })).toBeUndefined();
});

test("the guide lists what is offered", () => {
  const rows = videoModelTable().split("\n");
  // Two heading lines and the eight available models.
  expect(rows).toHaveLength(10);
  expect(rows[2]).toBe(
    "| `minimax-h3-max` (default) | MiniMax H3 Max | general | 480p, **768p** | 5–15s | start + end frame |",
  );
  expect(rows[4]).toContain("| 2–30s | start + end frame; ≤5 refs (images or clips, named character1…) |");
  expect(rows[5]).toContain("| 4/6/8s | text only |");
});
