import { writeFileSync } from "node:fs";
import path from "node:path";
import { errorText } from "../../../shared/base/errors.ts";
import type { Desktop } from "../../../platform/contract.ts";
import type { UpdateStatus } from "../../../shared/app/updates.ts";
import { productionServiceUrl, serviceEndpoint } from "../../service/index.ts";
import { appState } from "../../workspace/index.ts";
import { AppImage } from "./app-image.ts";
import { downloadUpdateFile, findUpdate, type Feed } from "./feed.ts";
import { reportInstalledUpdate } from "./report.ts";
import { openStatus, setStatus, updateStatus } from "./status.ts";
import { readableError, releaseNotesText } from "./texts.ts";

const FIRST_CHECK_DELAY_MS = 30_000;
const CHECK_INTERVAL_MS = 6 * 60 * 60_000;
const REPORT_DELAY_MS = 5_000;

/** What the updater needs of the desktop. */
export interface UpdaterDesktop extends Pick<Desktop, "dialogs" | "network" | "power"> {
  app: Pick<Desktop["app"], "packaged" | "path" | "version" | "onQuit" | "quit">;
  windows: Pick<Desktop["windows"], "focused" | "all">;
}

/** Where this copy gets its updates. It stays what it was at the first check. */
interface Source {
  feedUrl: string;
  folder: string;
  runningVersion: string;
}

let desktop: UpdaterDesktop;
let source: Source | undefined;
let offered: Feed | undefined;
/** The installed app, once a new one lies beside it. */
let replaceable: AppImage | undefined;
let startsAgain = false;
let checking: Promise<void> | undefined;
let downloading: Promise<void> | undefined;
let lastCheckedAt = 0;
let started = false;

/** Comes before anything else here. */
export function openUpdater(host: UpdaterDesktop): void {
  desktop = host;
  source = offered = replaceable = checking = downloading = undefined;
  startsAgain = started = false;
  lastCheckedAt = 0;
  openStatus(host.app.version, unsupportedReason());
  host.app.onQuit(install);
}

export const updaterDesktop = (): UpdaterDesktop => desktop;

/** Why this copy can't replace itself. */
function unsupportedReason(): string | undefined {
  if (!desktop.app.packaged && process.env.QX_UPDATE_DEV !== "1")
    return "Development builds don't update. Set QX_UPDATE_DEV=1 to test against a local site.";
  const remedy = `Download the latest version from ${new URL(productionServiceUrl()).host}.`;
  if (process.platform !== "linux") return `Automatic updates aren't available on this system yet. ${remedy}`;
  if (!process.env.APPIMAGE) return `Automatic updates need the AppImage. ${remedy}`;
  return undefined;
}

/** Once the first window stands: reports an installed update, and looks for new ones from time to time. */
export function startUpdater(): void {
  if (started) return;
  started = true;
  setTimeout(() => void reportInstalledUpdate(desktop.app), REPORT_DELAY_MS);
  if (!updateStatus().supported) return;
  const check = () => void checkForUpdates({ background: true });
  setTimeout(check, FIRST_CHECK_DELAY_MS);
  setInterval(check, CHECK_INTERVAL_MS);
  desktop.power.onResume(() => {
    if (Date.now() - lastCheckedAt >= CHECK_INTERVAL_MS) check();
  });
}

/** A check in the background respects the person's setting; one that was asked for doesn't need to. */
export async function checkForUpdates({ background = false } = {}): Promise<UpdateStatus> {
  const { supported, state } = updateStatus();
  if (!supported || state === "downloading" || state === "downloaded") return updateStatus();
  if (background && !(appState.getSettings().checkForUpdates && desktop.network.online))
    return updateStatus();
  await (checking ??= check().finally(() => {
    checking = undefined;
  }));
  return updateStatus();
}

async function check(): Promise<void> {
  setStatus({ state: "checking" });
  try {
    source ??= openSource();
    offered = (await findUpdate(source.feedUrl, source.runningVersion)) ?? undefined;
    if (offered) {
      const releaseNotes = releaseNotesText(offered.releaseNotes);
      setStatus({ state: "available", version: offered.version, releaseNotes }, { reset: true });
    } else setStatus({ state: "not-available" }, { reset: true });
  } catch (failure) {
    console.error("[updater] check failed:", errorText(failure));
    const error = readableError(failure, desktop.network.online);
    setStatus({ state: "error", error, errorDuring: "check" }, { reset: true });
  }
  lastCheckedAt = Date.now();
  setStatus({ lastCheckedAt: new Date(lastCheckedAt).toISOString() });
}

/** Downloads the offered version, or tries again after a download that failed. */
export async function downloadUpdate(): Promise<UpdateStatus> {
  const { state, errorDuring } = updateStatus();
  const isOffered = state === "available" || (state === "error" && errorDuring === "download");
  if (source && offered && isOffered)
    await (downloading ??= download(source, offered).finally(() => {
      downloading = undefined;
    }));
  return updateStatus();
}

async function download({ feedUrl, folder }: Source, { version, file }: Feed): Promise<void> {
  setStatus({ state: "downloading", version, percent: 0, error: undefined, errorDuring: undefined });
  try {
    const target = path.join(folder, "download");
    await downloadUpdateFile(feedUrl, file, target, (exactPercent) => {
      const percent = Math.floor(exactPercent);
      if (percent !== updateStatus().percent) setStatus({ percent });
    });
    const installed = new AppImage(process.env.APPIMAGE!);
    await installed.stage(target);
    appState.setPendingUpdate({ from: desktop.app.version, to: version });
    replaceable = installed;
    setStatus({ state: "downloaded", percent: 100 });
  } catch (failure) {
    console.error("[updater] download failed:", errorText(failure));
    const error = readableError(failure, desktop.network.online);
    setStatus({ state: "error", error, errorDuring: "download" });
  }
}

/** The request that asks for this is answered first. */
export function quitAndInstall(): void {
  if (updateStatus().state !== "downloaded") return;
  startsAgain = true;
  // It goes on only when the person stays with text that can't be saved.
  setImmediate(() => void desktop.app.quit().then(() => (startsAgain = false)));
}

/** Runs whenever the app quits. */
async function install(): Promise<void> {
  if (!replaceable) return;
  try {
    await replaceable.replace();
  } catch (error) {
    console.error("[updater] install failed:", errorText(error));
  }
  if (startsAgain) replaceable.start();
}

function openSource(): Source {
  const feedUrl = serviceEndpoint("/downloads");
  const { app } = desktop;
  const cache = app.packaged ? "ostrel-updater" : "ostrel-updater-dev";
  const folder = path.join(app.path("userData"), cache);
  if (app.packaged) return { feedUrl, folder, runningVersion: app.version };

  // Shows a developer what this copy updates from.
  const lines = ["provider: generic", `url: ${feedUrl}`, `cache: ${cache}`, ""];
  writeFileSync(path.join(app.path("userData"), "dev-app-update.yml"), lines.join("\n"));
  const pretended = process.env.QX_UPDATE_DEV_VERSION?.trim();
  if (pretended) setStatus({ currentVersion: pretended });
  return { feedUrl, folder, runningVersion: pretended || app.version };
}
