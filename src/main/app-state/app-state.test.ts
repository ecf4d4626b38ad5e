import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEFAULT_SETTINGS } from "../../shared/app/settings.ts";
import { AppState } from "./index.ts";

let folder: string;

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-state-"));
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

/** A new run of the app. */
function start(stored?: unknown): AppState {
  if (stored !== undefined) {
    fs.writeFileSync(
      path.join(folder, "app-state.json"),
      typeof stored === "string" ? stored : JSON.stringify(stored),
    );
  }
  const state = new AppState();
  state.open(folder);
  return state;
}

test("a first start has the defaults and writes nothing until something changes", () => {
  const state = start();
  expect(state.getSettings()).toEqual(DEFAULT_SETTINGS);
  expect(state.getVersionRecord()).toMatchObject({ hadStateFile: false });
  expect(fs.readdirSync(folder)).toEqual([]);
  state.updateSettings({ theme: "dark", defaultTier: "best" as "fast", serviceUrl: "https://a" });
  state.updateSettings({ serviceUrl: undefined });
  expect(fs.readdirSync(folder)).toEqual(["app-state.json"]);
  expect(start().getSettings()).toEqual({ ...DEFAULT_SETTINGS, theme: "dark" });
  expect(start().getVersionRecord().hadStateFile).toBe(true);
});

test.each([
  ["draft", "fast"],
  ["production", "quality"],
  ["studio", "ultimate"],
  ["constructor", "fast"],
])("the stored tier %j loads as %j", (defaultTier, tier) => {
  const settings = start({
    settings: { defaultTier, defaultImageTier: "studio", defaultModel: "x" },
  }).getSettings();
  expect(settings).toEqual({ ...DEFAULT_SETTINGS, defaultTier: tier });
});

test("a file that can't be read is kept beside the new one", () => {
  const state = start('{"settings": {"theme": "da');
  expect(state.getVersionRecord().hadStateFile).toBe(false);
  state.touchRecent("/a", "A");
  state.touchRecent("/b", "B");
  const [damaged, ...others] = fs.readdirSync(folder);
  expect(others).toEqual(["app-state.json"]);
  expect(fs.readFileSync(path.join(folder, damaged!), "utf8")).toContain('"da');

  const another = start("{");
  another.getSettings();
  fs.rmSync(path.join(folder, "app-state.json"));
  another.touchRecent("/c", "C");
  expect(start().load().recent).toHaveLength(1);
});

test("entries of the recent lists are texts, whatever was stored", async () => {
  const state = start({
    recent: [{ root: "/films/Trip", name: { a: 1 }, lastOpenedAt: 5 }, { name: "No folder" }, null],
    exports: [{ path: "/a/trip.mp4", title: 7, format: "16:9" }, "film.mp4"],
  });
  expect(await state.listRecent()).toEqual([
    { root: "/films/Trip", name: "Trip", lastOpenedAt: "", exists: false },
  ]);
  expect(await state.listExports()).toEqual([
    { path: "/a/trip.mp4", title: "trip.mp4", format: "16:9", exportedAt: "", exists: false },
  ]);
});

test("recent lists keep the newest, each once, and know what is gone", async () => {
  const state = start();
  let told = 0;
  const stop = state.onRecentChanged(() => (told += 1));
  for (let count = 1; count <= 13; count += 1) {
    state.touchRecent(count === 12 ? folder : `/gone/${count}`, `${count}`);
    state.touchExport({ path: `/gone/${count}.mp4`, title: "Demo", format: "16:9" });
  }
  state.touchRecent("/gone/5", "5 again");
  stop();
  state.touchExport({ path: "/gone/9.mp4", title: "Demo", format: "16:9" });

  const recent = await start().listRecent();
  expect(recent.map((entry) => entry.name)).toEqual([
    "5 again",
    "13",
    "12",
    "11",
    "10",
    "9",
    "8",
    "7",
    "6",
    "4",
    "3",
    "2",
  ]);
  expect(recent.filter((entry) => entry.exists).map((entry) => entry.root)).toEqual([folder]);
  const exports = await state.listExports();
  expect(exports.map((entry) => entry.path.slice(6, -4))).toEqual([
    "9",
    "13",
    "12",
    "11",
    "10",
    "8",
    "7",
    "6",
  ]);
  expect(told).toBe(27);
  expect(await state.removeRecent("/gone/5")).toHaveLength(11);
});

test("without room on the disk a workspace still opens, and a setting says that it isn't kept", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  fs.mkdirSync(path.join(folder, "app-state.json.tmp"));
  const state = start();
  state.touchRecent("/a", "A");
  expect(await state.listRecent()).toMatchObject([{ root: "/a" }]);
  expect(() => state.updateSettings({ theme: "dark" })).toThrow("EISDIR");
  log.mockRestore();
});

test("a deleted or unknown preset is no default", () => {
  const state = start();
  const { id } = state.saveCleanupPreset({ name: "  Booth ", settings: { mud: -2 } });
  expect(state.setDefaultCleanupPreset(id)).toMatchObject({ saved: [{ name: "Booth" }], defaultId: id });
  expect(state.deleteCleanupPreset(id)).toEqual({ saved: [] });
  expect(state.setDefaultCleanupPreset("natural").defaultId).toBe("natural");
  expect(state.setDefaultCleanupPreset("gone")).toEqual({ saved: [] });
});

test("an installed update clears the pending one, and an unchanged record isn't written", () => {
  const state = start();
  state.setPendingUpdate({ from: "1.0.0", to: "1.1.0" });
  state.setVersionRecord({ lastVersion: "1.1.0" });
  const file = path.join(folder, "app-state.json");
  expect(JSON.parse(fs.readFileSync(file, "utf8"))).not.toHaveProperty("pendingUpdate");
  fs.rmSync(file);
  state.setVersionRecord({ lastVersion: "1.1.0" });
  expect(fs.existsSync(file)).toBe(false);
});
