import { errorText } from "../../../shared/base/errors.ts";
import type { App } from "../../../platform/contract.ts";
import { serviceEndpoint, serviceFetch } from "../../service/index.ts";
import { appState, type PendingUpdate } from "../../workspace/index.ts";

const REPORT_TIMEOUT_MS = 10_000;
/** Copies up to this version kept no record of versions. */
const LEGACY_UPDATER_FROM = "0.0.3 or earlier";

/** Tells the service once that an update was installed. Until it has heard, every start tries again. */
export async function reportInstalledUpdate({
  packaged,
  version,
}: Pick<App, "packaged" | "version">): Promise<void> {
  if (!packaged) return;
  try {
    const pendingUpdate = pendingFor(version);
    appState.setVersionRecord({ lastVersion: version, pendingUpdate });
    if (pendingUpdate?.to !== version) return;
    const response = await serviceFetch(serviceEndpoint("/api/v1/telemetry/update"), {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ version, from: pendingUpdate.from }),
      signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
    });
    // A report that the service finds wrong wouldn't be better the next time.
    if (response.ok || response.status === 400) appState.setVersionRecord({ lastVersion: version });
  } catch (error) {
    console.error("[updater] update report failed:", errorText(error));
  }
}

/** The update that led to the running version, or waits to be installed over it. */
function pendingFor(version: string): PendingUpdate | undefined {
  const { lastVersion, pendingUpdate, hadStateFile } = appState.getVersionRecord();
  if (pendingUpdate)
    return [pendingUpdate.from, pendingUpdate.to].includes(version) ? pendingUpdate : undefined;
  return !lastVersion && hadStateFile ? { from: LEGACY_UPDATER_FROM, to: version } : undefined;
}
