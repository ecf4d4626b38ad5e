import { Listeners } from "../../../shared/base/listeners.ts";
import type { UpdateStatus } from "../../../shared/app/updates.ts";

let status: UpdateStatus;
/** State and version of the notice that the person has hidden. */
let dismissedKey: string | null = null;
const listeners = new Listeners<[UpdateStatus]>();

export function openStatus(currentVersion: string, unsupportedReason?: string): void {
  dismissedKey = null;
  const supported = unsupportedReason === undefined;
  status = { state: "idle", currentVersion, supported, unsupportedReason, dismissed: false };
}

export const updateStatus = (): UpdateStatus => status;

export const onUpdateStatus = listeners.subscribe;

/** With `reset`, nothing of an earlier offer, download or failure stays. */
export function setStatus(patch: Partial<UpdateStatus>, { reset = false } = {}): void {
  const { state, currentVersion, supported, unsupportedReason, lastCheckedAt } = status;
  const lasting = { state, currentVersion, supported, unsupportedReason, lastCheckedAt };
  const next = { ...(reset ? lasting : status), ...patch };
  status = { ...next, dismissed: dismissedKey === keyOf(next) };
  listeners.emit(status);
}

/** Hides the notice of this state and version. It comes back with the next state or version. */
export function dismissUpdate(): UpdateStatus {
  if (status.version === undefined) return status;
  dismissedKey = keyOf(status);
  setStatus({});
  return status;
}

const keyOf = ({ state, version }: Pick<UpdateStatus, "state" | "version">): string => `${state}:${version}`;
