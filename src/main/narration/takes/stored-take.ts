/** A finished take, as slow jobs find it: its files may be gone or damaged, and it may be replaced while they run. */
import { fieldsOf } from "../../../shared/base/objects.ts";
import type { NarrationEntry } from "../../../shared/narration/session.ts";
import type { TakeTranscript } from "../../../shared/narration/take-edits.ts";
import { isRegularFile, readRegularText, resolveInside, type Workspace } from "../../workspace/index.ts";
import { readEntry } from "../session/session.ts";

/** Returns the absolute path of a take's sound or camera video. */
export function takeFile({ root }: Workspace, file: string): string {
  const absolute = resolveInside(root, file);
  if (isRegularFile(absolute)) return absolute;
  throw new Error(`The file of this recording is missing: ${file}. Restore it, or record the section again.`);
}

export function readTranscript({ root }: Workspace, { take }: NarrationEntry): TakeTranscript {
  if (!take.transcript) throw new Error("This recording hasn't been transcribed yet.");
  try {
    const transcript: TakeTranscript = JSON.parse(readRegularText(resolveInside(root, take.transcript)));
    if (transcript.words.every(isToken)) return transcript;
  } catch {
    // Missing, torn, or without a list of words: the same sentence serves for all.
  }
  throw new Error(
    `The transcript of this recording can't be read: ${take.transcript}. Restore it, or record the section again.`,
  );
}

function isToken(token: unknown): boolean {
  const { text, start, end } = fieldsOf(token);
  return typeof text === "string" && Number.isFinite(start) && Number.isFinite(end);
}

/** Returns the transcript of a section's take, or null while there is none. */
export function transcriptOf(workspace: Workspace, slug: string, sectionId: string): TakeTranscript | null {
  const entry = readEntry(workspace, slug, sectionId);
  return entry?.take.transcript ? readTranscript(workspace, entry) : null;
}

/** Whether the take of an entry that was read earlier is still its section's recording. */
export const isCurrent = (workspace: Workspace, slug: string, { sectionId, take }: NarrationEntry): boolean =>
  readEntry(workspace, slug, sectionId)?.take.id === take.id;

export function assertCurrent(workspace: Workspace, slug: string, entry: NarrationEntry): void {
  if (!isCurrent(workspace, slug, entry))
    throw new Error("That recording was deleted or replaced meanwhile.");
}
