import { errorText } from "../../../shared/base/errors.ts";
import type { Feed } from "./feed.ts";

/** Release notes as plain text; nothing when no text is left. */
export function releaseNotesText(notes: Feed["releaseNotes"]): string | undefined {
  const source = Array.isArray(notes) ? notes.map(({ note }) => note ?? "").join("\n\n") : (notes ?? "");
  const text = source
    .replace(/<br\s*\/?>|<\/(?:p|li|h[1-6])\s*>/gi, "\n")
    .replace(/<[^>]*>/g, "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return text || undefined;
}

const FAILURES: [RegExp, string][] = [
  [/sha512 checksum mismatch/i, "The download was damaged. Try again."],
  [/not signed|signature/i, "The update couldn't be verified, so it wasn't installed."],
  [/disk is full/i, "There isn't enough disk space to download the update."],
];

export function readableError(error: unknown, isOnline: boolean): string {
  if (!isOnline) return "You're offline. Connect to the internet and try again.";
  const message = errorText(error);
  const known = FAILURES.find(([sign]) => sign.test(message));
  return known?.[1] ?? "Ostrel couldn't reach the update server. Try again in a few minutes.";
}
