import type { Dialogs, MenuItem } from "../../../platform/contract.ts";
import { dismissUpdate, updateStatus } from "./status.ts";
import { checkForUpdates, downloadUpdate, quitAndInstall, updaterDesktop } from "./updater.ts";

/** How the menu shows the state of updates. */
export function updateMenuItem(): MenuItem {
  const { state, version, percent = 0 } = updateStatus();
  switch (state) {
    case "checking":
      return { label: "Checking for Updates…", enabled: false };
    case "available":
      return { label: `Download Update (${version})…`, choose: alone(offerDownload) };
    case "downloading":
      return { label: `Downloading Update… ${percent}%`, enabled: false };
    case "downloaded":
      return { label: `Restart to Update (${version})`, choose: quitAndInstall };
    default:
      return { label: "Check for Updates…", choose: alone(checkForUpdatesFromMenu) };
  }
}

/** Changes when the menu needs building anew: during a download only every five percent. */
export function updateMenuKey(): string {
  const { state, version = "", percent = 0 } = updateStatus();
  return `${state}:${version}:${state === "downloading" ? Math.floor(percent / 5) : 0}`;
}

async function offerDownload(): Promise<void> {
  const { version, currentVersion, releaseNotes } = updateStatus();
  const question = `You have Ostrel ${currentVersion}. Download it now? It installs when you restart Ostrel.`;
  const chosen = await showMessage({
    kind: "info",
    message: `Version ${version} is available.`,
    detail: releaseNotes ? `${question}\n\n${releaseNotes}` : question,
    buttons: ["Download", "Later"],
    cancel: 1,
  });
  if (chosen === 0) await downloadUpdate();
  else dismissUpdate();
}

async function checkForUpdatesFromMenu(): Promise<void> {
  const { supported, unsupportedReason, state } = updateStatus();
  if (!supported) {
    const message = "Updates aren't available for this copy.";
    await showMessage({ kind: "info", message, detail: unsupportedReason });
    return;
  }
  if (state === "downloading") return;
  if (state === "downloaded") return quitAndInstall();
  if (state === "available") return offerDownload();

  const found = await checkForUpdates();
  if (found.state === "available") return offerDownload();
  if (found.state === "not-available") {
    const detail = `Ostrel ${found.currentVersion} is the newest version.`;
    await showMessage({ kind: "info", message: "You're up to date.", detail });
  }
  if (found.state === "error") {
    const message = "Couldn't check for updates.";
    const buttons = ["Try Again", "OK"];
    const chosen = await showMessage({ kind: "warning", message, detail: found.error, buttons, cancel: 1 });
    if (chosen === 0) await checkForUpdatesFromMenu();
  }
}

function showMessage(options: Parameters<Dialogs["message"]>[0]): Promise<number> {
  const { dialogs, windows } = updaterDesktop();
  return dialogs.message({ parent: windows.focused() ?? windows.all()[0], ...options });
}

/** Nobody waits for what a menu item starts. */
const alone = (work: () => Promise<void>) => () =>
  void work().catch((error) => console.error("[updater]", error));
