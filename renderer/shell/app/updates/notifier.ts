/*
 * Turns the updater's status into toasts and draws nothing itself. Each new status runs `notify`,
 * which goes through all three kinds of notice and either shows or dismisses each one. As `state`
 * has one value at a time, at most one notice stands, and an outdated one goes as soon as the
 * status moves on.
 */
import { useEffect } from "react";
import type { UpdateStatus } from "../../../../src/shared/app/updates.ts";
import { api } from "../../../api.ts";
import { toast } from "../../kit/index.ts";
import { useUpdateStatus } from "./status.ts";

// One place for each kind of notice: a newer one takes it over.
const AVAILABLE_TOAST = "update-available";
const DOWNLOADED_TOAST = "update-downloaded";
const FAILED_TOAST = "update-failed";
const FAILED_MS = 15_000;

const later = { label: "Later", onClick: () => void api.updates.dismiss() };
const download = (label: string) => ({ label, onClick: () => void api.updates.download() });

/** Tells of a new version, that it is ready, or that its download failed. A check that fails is no news. */
export function UpdateNotifier() {
  const status = useUpdateStatus();
  useEffect(() => {
    if (status) notify(status);
  }, [status]);
  return null;
}

function notify({ state, version, releaseNotes, dismissed, error, errorDuring }: UpdateStatus): void {
  if (state === "available" && !dismissed) {
    // Only the first line of the notes is shown. `||` rather than `??` makes an empty first line
    // fall back to the standard text too.
    toast(`Ostrel ${version} is available`, {
      id: AVAILABLE_TOAST,
      description: releaseNotes?.split("\n")[0] || "Download it now. It installs when you restart.",
      duration: Infinity,
      action: download("Download"),
      cancel: later,
    });
  } else toast.dismiss(AVAILABLE_TOAST);

  if (state === "downloaded" && !dismissed) {
    toast.success("Restart to update", {
      id: DOWNLOADED_TOAST,
      description: `Ostrel ${version} is ready. If you choose Later, it installs the next time you quit.`,
      duration: Infinity,
      action: { label: "Restart now", onClick: () => void api.updates.install() },
      cancel: later,
    });
  } else toast.dismiss(DOWNLOADED_TOAST);

  // Unlike the other two, this notice ignores `dismissed`, and it leaves by itself after
  // FAILED_MS.
  if (state === "error" && errorDuring === "download") {
    toast.error("The update didn't download", {
      id: FAILED_TOAST,
      description: error,
      duration: FAILED_MS,
      action: download("Try again"),
    });
  } else toast.dismiss(FAILED_TOAST);
}
