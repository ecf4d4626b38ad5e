import { expect, test } from "vitest";
import { CLEANUP_DEFAULTS } from "../../src/shared/narration/cleanup.ts";
import { currentPreset, groupSummary } from "./cleanup/settings.ts";
import { LevelReading, levelStatus } from "./meter/levels.ts";
import { scriptParagraphs } from "./record/read-aloud.ts";
import { formatClock } from "./texts.ts";

test("the clock rounds to whole seconds and has no hours", () => {
  expect([0, 59.4, 59.5, 3725, -2].map(formatClock)).toEqual(["0:00", "0:59", "1:00", "62:05", "0:00"]);
});

test.each([
  ["one\ntwo", ["one", "two"]],
  ["one\ntwo\n \n three ", ["one\ntwo", "three"]],
  ["\n\none\r\ntwo\n\n", ["one", "two"]],
  [" \n ", []],
])("the paragraphs of %j", (text, paragraphs) => {
  expect(scriptParagraphs(text)).toEqual(paragraphs);
});

test.each([
  [undefined, undefined, "Listening"],
  [undefined, -1, "Too loud"],
  [-5, -5, "A little loud"],
  [-6, -6, "Good level"],
  [-18, -18, "Good level"],
  [-24, -24, "A little quiet"],
  [-30, -30, "Too quiet"],
])("speech at %s dB with a peak of %s is %s", (speech, peak, label) => {
  expect(levelStatus({ speech, peak }).label).toBe(label);
});

test.each([30, 60, 120])("the meter reads the same at %i frames a second", (fps) => {
  const levels = new LevelReading();
  let frame = 0;
  const measure = levels.begin(() => Float32Array.of(frame <= fps ? -1 : 0), 0);
  const at = (seconds: number) => {
    while (frame < Math.round(seconds * fps)) measure((++frame * 1000) / fps);
    return levels.state;
  };
  expect(at(1).level).toBe(0);
  expect(at(1.3).level).toBeCloseTo(-160 * (1 - 1 / Math.E), 3);
  expect(at(1.3).history.filter((level) => level === 0)).toHaveLength(15);
  expect(levelStatus(at(2.9)).label).toBe("Too loud");
  expect(levelStatus(at(3.2)).label).toBe("Listening");
});

test("the groups' summaries, and the preset that settings belong to", () => {
  expect(
    (["cleanup", "tone", "output"] as const).map((group) => groupSummary(CLEANUP_DEFAULTS, group)),
  ).toEqual([
    "Rumble 80 Hz · Echo Off · Clicks Off",
    "Mud 0 dB · Air Off · De-ess Off",
    "Level by Loudness · Ceiling −1.5 dBTP · Rate 44.1 kHz",
  ]);
  const cleanup = { ...CLEANUP_DEFAULTS, air: 5 };
  const saved = [{ id: "u1", name: "Mine", settings: cleanup, updatedAt: "" }];
  const names = [undefined, "podcast", "deleted"].map(
    (cleanupPreset) => currentPreset({ cleanup, cleanupPreset }, saved)?.name,
  );
  expect(names).toEqual(["Mine", "Podcast", undefined]);
});
