import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { cut, failure, silence, startLocalService, unfinished } from "../../../../local-service/index.ts";
import type { MenuItem } from "../../../platform/contract.ts";
import type { UpdateStatus } from "../../../shared/app/updates.ts";
import { openService } from "../../service/index.ts";
import { appState } from "../../workspace/index.ts";
import {
  checkForUpdates,
  dismissUpdate,
  downloadUpdate,
  onUpdateStatus,
  openUpdater,
  quitAndInstall,
  startUpdater,
  updateMenuItem,
  updateMenuKey,
  updateStatus,
} from "./index.ts";
import { reportInstalledUpdate } from "./report.ts";

let folder: string;
let service: Awaited<ReturnType<typeof startLocalService>>;
let statuses: UpdateStatus[];
let shown: { message: string; detail?: string }[];
/** The buttons that the person chooses, one for each dialog. */
let choices: number[];
let network: { online: boolean };
let resume: () => void;
let quit: () => Promise<void>;
let endListening: () => void;

beforeEach(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-updates-"));
  service = await startLocalService();
  fs.writeFileSync(at("Ostrel.AppImage"), "old");
  vi.stubEnv("OSTREL_SERVICE_URL", service.url);
  vi.stubEnv("QX_UPDATE_DEV", "1");
  vi.stubEnv("APPIMAGE", at("Ostrel.AppImage"));
  vi.spyOn(console, "error").mockReturnValue();
  statuses = [];
  shown = [];
  choices = [];
  network = { online: true };
  await start();
  endListening = onUpdateStatus((status) => statuses.push(status));
});

afterEach(async () => {
  endListening();
  await service[Symbol.asyncDispose]();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

const at = (name: string) => path.join(folder, name);

/** Begins a run of the app on the same files. */
async function start({ version = "1.2.0", packaged = false } = {}): Promise<void> {
  const quitHandlers: (() => unknown)[] = [];
  quit = async () => void (await Promise.all(quitHandlers.map((handler) => handler())));
  const windows = { focused: () => undefined, all: () => [] };
  const app = {
    packaged,
    version,
    path: () => folder,
    handleLinks: async () => {},
    onOpenUrl: () => () => {},
    onSecondStart: () => () => {},
    onQuit: (handler: () => unknown) => (quitHandlers.push(handler), () => {}),
    quit: () => quit(),
  };
  appState.open(folder);
  openService({
    app: { ...app, packaged: false },
    windows,
    secureStore: {} as never,
    opener: {} as never,
  });
  openUpdater({
    app,
    windows,
    network,
    power: { onResume: (listener) => ((resume = listener), () => {}) },
    dialogs: { message: async (options: never) => (shown.push(options), choices.shift() ?? 0) } as never,
  });
}

/** An app that leaves a note when it is started. */
const nextApp = () => Buffer.from(`#!/bin/sh\ntouch "${at("started")}"\n`);

describe.runIf(process.platform === "linux")("on a system that updates itself", () => {
  test("downloads a new version when asked, and replaces the app with it at quitting", async () => {
    const releaseNotes = "<p>Fixes</p><ul><li>One</li><li>Two</li></ul>";
    service.publish({ version: "1.10.0", file: nextApp(), releaseNotes });
    const [found, same] = await Promise.all([checkForUpdates(), checkForUpdates()]);
    expect(found).toMatchObject({ state: "available", version: "1.10.0", releaseNotes: "Fixes\nOne\nTwo" });
    expect(same).toEqual(found);
    expect(service.requests).toHaveLength(1);

    await downloadUpdate();
    expect(updateStatus()).toMatchObject({ state: "downloaded", percent: 100 });
    expect(appState.getVersionRecord().pendingUpdate).toEqual({ from: "1.2.0", to: "1.10.0" });
    expect(fs.readFileSync(at("Ostrel.AppImage"), "utf8")).toBe("old");

    quitAndInstall();
    await expect.poll(() => fs.existsSync(at("started"))).toBe(true);
    expect(fs.readFileSync(at("Ostrel.AppImage"))).toEqual(nextApp());
    expect(fs.readdirSync(folder).filter((name) => name.endsWith(".update"))).toEqual([]);
  });

  test.each([
    ["other bytes", (file: Buffer) => file.fill("x", 5, 6)],
    ["too few bytes", (file: Buffer) => file.subarray(1)],
    ["too many bytes", (file: Buffer) => Buffer.concat([file, file])],
  ])("a download of %s is never installed, and can be tried again", async (_what, damage) => {
    service.publish({ version: "2.0.0", file: nextApp(), name: "new.AppImage" });
    await checkForUpdates();
    service.downloads.set("new.AppImage", damage(nextApp()));
    expect(await downloadUpdate()).toMatchObject({
      state: "error",
      errorDuring: "download",
      error: "The download was damaged. Try again.",
      version: "2.0.0",
    });
    quitAndInstall();
    await quit();
    expect(fs.readFileSync(at("Ostrel.AppImage"), "utf8")).toBe("old");

    service.downloads.set("new.AppImage", nextApp());
    expect((await downloadUpdate()).state).toBe("downloaded");
    expect(service.requests.filter(({ path }) => path.includes("latest-"))).toHaveLength(1);
    await quit();
    expect(fs.readFileSync(at("Ostrel.AppImage"))).toEqual(nextApp());
    expect(fs.existsSync(at("started"))).toBe(false);
  });

  test.each([silence, unfinished])("a download that stands still ends by itself", async (answer) => {
    service.publish({ version: "2.0.0", file: nextApp() });
    await checkForUpdates();
    service.script("GET /downloads/*", answer);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const ended = downloadUpdate();
    await expect.poll(() => service.requests).toHaveLength(2);
    vi.advanceTimersByTime(60_000);
    expect(await ended).toMatchObject({ state: "error", errorDuring: "download" });
  });

  test.each(["1.2.0", "1.1.9", "0.9.0", "2.0.0-beta.1", "1.2.0+5"])(
    "%s is no update of 1.2.0",
    async (version) => {
      service.publish({ version, file: nextApp() });
      expect(await checkForUpdates()).toMatchObject({ state: "not-available" });
    },
  );

  test("a file name that leads elsewhere is no offer", async () => {
    service.publish({ version: "2.0.0", file: nextApp(), name: "../private" });
    expect(await checkForUpdates()).toMatchObject({ state: "error", errorDuring: "check" });
    expect((await downloadUpdate()).state).toBe("error");
  });

  test("a hidden notice stays hidden until the state or the version changes", async () => {
    service.publish({ version: "2.0.0", file: nextApp() });
    await checkForUpdates();
    expect(dismissUpdate().dismissed).toBe(true);
    expect((await checkForUpdates()).dismissed).toBe(true);
    service.publish({ version: "2.0.1", file: nextApp() });
    expect((await checkForUpdates()).dismissed).toBe(false);
  });

  test("pages hear of every whole percent once, the menu of every fifth", async () => {
    const file = Buffer.alloc(1_000_000, "x");
    service.publish({ version: "2.0.0", file });
    await checkForUpdates();
    const keys = new Set<string>();
    const end = onUpdateStatus(() => keys.add(updateMenuKey()));
    const inPieces = new ReadableStream<Uint8Array>({
      start(stream) {
        for (let from = 0; from < file.length; from += 1000) stream.enqueue(file.subarray(from, from + 1000));
        stream.close();
      },
    });
    service.script("GET /downloads/*", () => new Response(inPieces));
    await downloadUpdate();
    end();
    const percents = statuses.filter(({ state }) => state === "downloading").map(({ percent }) => percent!);
    expect(percents).toEqual([...new Set(percents)].sort((a, b) => a - b));
    expect(keys.size).toBeLessThanOrEqual(22);
  });

  test("looks in the background only when the person wants that", async () => {
    appState.updateSettings({ checkForUpdates: false });
    vi.useFakeTimers({ toFake: ["setTimeout", "setInterval"] });
    startUpdater();
    vi.advanceTimersByTime(30_000);
    resume();
    expect(updateStatus().state).toBe("idle");
    appState.updateSettings({ checkForUpdates: true });
    resume();
    expect(updateStatus().state).toBe("checking");
    vi.useRealTimers();
    await checkForUpdates();
    resume(); // Six hours haven't passed since.
    expect(updateStatus().state).toBe("not-available");
  });

  test("the menu leads from the check to the download", async () => {
    const choose = ({ choose }: MenuItem) => choose!();
    const until = (state: UpdateStatus["state"]) => expect.poll(() => updateStatus().state).toBe(state);
    service.publish({ version: "2.0.0", file: nextApp(), releaseNotes: "New." });
    service.script("GET /downloads/*", failure(500));
    choices = [0, 1, 0]; // Try again; later; download.
    choose(updateMenuItem());
    await expect.poll(() => updateStatus().dismissed).toBe(true);
    expect(updateMenuItem().label).toBe("Download Update (2.0.0)…");
    choose(updateMenuItem());
    await until("downloaded");
    expect(updateMenuItem().label).toBe("Restart to Update (2.0.0)");
    expect(shown).toMatchObject([
      {
        message: "Couldn't check for updates.",
        detail: "Ostrel couldn't reach the update server. Try again in a few minutes.",
      },
      {
        message: "Version 2.0.0 is available.",
        detail: "You have Ostrel 1.2.0. Download it now? It installs when you restart Ostrel.\n\nNew.",
      },
      { message: "Version 2.0.0 is available." },
    ]);
  });
});

test("a copy that can't replace itself says why, and never asks", async () => {
  vi.stubEnv("QX_UPDATE_DEV", "");
  await start();
  expect(await checkForUpdates()).toMatchObject({ state: "idle", supported: false });
  updateMenuItem().choose!();
  expect(shown).toMatchObject([
    {
      message: "Updates aren't available for this copy.",
      detail: "Development builds don't update. Set QX_UPDATE_DEV=1 to test against a local site.",
    },
  ]);
  vi.stubEnv("APPIMAGE", "");
  await start({ packaged: true });
  expect(updateStatus().supported).toBe(false);
  expect(service.requests).toEqual([]);
});

test("an installed update is reported until the service has heard of it", async () => {
  const reports = () => service.requests.map(({ json, email }) => ({ ...json, email }));
  const startOn = async (version: string) => {
    appState.open(folder);
    await reportInstalledUpdate({ packaged: true, version });
  };
  await startOn("1.0.0");
  appState.setPendingUpdate({ from: "1.0.0", to: "2.0.0" });
  await startOn("1.0.0");
  expect(reports()).toEqual([]);

  service.script("POST /api/v1/telemetry/update", cut, failure(500), failure(400));
  for (let round = 0; round < 4; round++) await startOn("2.0.0");
  expect(reports()).toEqual(Array(3).fill({ version: "2.0.0", from: "1.0.0", email: null }));

  appState.setPendingUpdate({ from: "2.0.0", to: "3.0.0" });
  await startOn("4.0.0"); // Installed by hand.
  expect(reports()).toHaveLength(3);
  expect(appState.getVersionRecord().pendingUpdate).toBeUndefined();

  fs.writeFileSync(at("app-state.json"), "{}");
  for (let round = 0; round < 2; round++) await startOn("4.0.0");
  expect(reports().slice(3)).toEqual([{ version: "4.0.0", from: "0.0.3 or earlier", email: null }]);
});
