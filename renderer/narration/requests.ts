import { loadable } from "../../src/shared/addresses.ts";
import { api, ipcErrorMessage } from "../api.ts";
import { toast } from "../shell/kit/index.ts";

/** A file that is rewritten under its name needs a `version` that changes with it, or the browser plays its cached copy. */
export const freshMediaUrl = (path: string, version?: string) =>
  loadable(api.files.mediaUrl(path)) + (version ? `?v=${encodeURIComponent(version)}` : "");

/** Returns the sentence to show for a failure; none for a job that was cancelled. */
export function failureText(error: unknown): string | undefined {
  const text = ipcErrorMessage(error);
  return text === "Cancelled" ? undefined : text;
}

/** The same sentence again replaces its notice. */
export function showFailure(error: unknown): void {
  const text = failureText(error);
  if (text) toast.error(text, { id: text });
}
