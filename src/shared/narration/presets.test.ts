import { expect, test } from "vitest";
import {
  MAX_PRESETS,
  normaliseSavedPresets,
  presetById,
  presetState,
  withPreset,
  withRenamedPreset,
  type SavedPreset,
} from "./presets.ts";

const now = new Date("2025-01-02T03:04:05.678Z");

test("a preset saved under a built-in id becomes the user's own", () => {
  const { settings } = presetById("podcast", [])!;
  const first = withPreset([], { id: "podcast", name: ` ${"x".repeat(70)}`, settings }, now);
  expect(first.saved).toEqual([
    { id: `u${now.getTime().toString(36)}`, name: "x".repeat(60), settings, updatedAt: now.toISOString() },
  ]);
  const second = withPreset(first.saved, { name: "Another", settings }, now);
  expect(second.saved.map(({ name }) => name[0])).toEqual(["A", "x"]);
  expect(() => withPreset([], { name: "  ", settings }, now)).toThrow("Give the preset a name.");
});

test("a full list can still be changed", () => {
  let saved: SavedPreset[] = [];
  for (let i = 0; i < MAX_PRESETS; i++) saved = withPreset(saved, { name: `P${i}`, settings: {} }, now).saved;
  expect(() => withPreset(saved, { name: "More", settings: {} }, now)).toThrow(
    "You can save up to 50 presets. Delete one first.",
  );
  expect(withRenamedPreset(saved, saved[7]!.id, "Renamed", now)).toHaveLength(MAX_PRESETS);
  expect(() => withRenamedPreset(saved, "gone", "Renamed", now)).toThrow("That preset no longer exists.");
});

test("stored presets that can't be used are dropped, and so is a default that is gone", () => {
  const saved = normaliseSavedPresets([
    { id: "u1", name: " A ", settings: {} },
    { id: "u2", name: " ", settings: {} },
    null,
  ]);
  expect(saved).toMatchObject([{ id: "u1", name: "A", updatedAt: "" }]);
  expect(presetState(saved, "u2")).toEqual({ saved });
  expect(presetState(saved, "voice-training").defaultId).toBe("voice-training");
});
