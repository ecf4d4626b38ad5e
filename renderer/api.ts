import { errorText } from "../src/shared/base/errors.ts";
import type { Api } from "../src/shared/bridge/index.ts";

declare global {
  interface Window {
    /** Put there before the page's own scripts run. */
    readonly api: Api;
  }
}

/** How a page reaches the process, and the only way. Modules that hold it can be loaded without a page, too. */
export const api: Api = globalThis.window?.api;

/** The sentence that a failed request's handler gave, without what the way here may have put before it. */
export const ipcErrorMessage = (error: unknown): string =>
  errorText(error).replace(/^Error invoking remote method '[^']*': (Error: )?/, "");
