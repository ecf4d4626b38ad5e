import { errorText } from "../../../shared/base/errors.ts";
import type { NarrationEntry } from "../../../shared/narration/session.ts";
import { takeWords, type TakeTranscript } from "../../../shared/narration/take-edits.ts";
import type { Workspace } from "../../workspace/index.ts";
import { narrationPaths, writeRecord } from "../session/files.ts";
import { exclusive } from "../session/jobs.ts";
import { readEntry, requireEntry, updateSection } from "../session/session.ts";
import { assertCurrent, isCurrent, readTranscript, takeFile } from "./stored-take.ts";

/** Speech to text of the file at an absolute path. */
export type Transcribe = (file: { abs: string; diarize: boolean }) => Promise<TakeTranscript>;

/** Transcribes a section's take, once: later calls return the stored transcript. */
export function keepTake(
  workspace: Workspace,
  slug: string,
  sectionId: string,
  transcribe: Transcribe,
): Promise<TakeTranscript> {
  const change = (fields: Partial<NarrationEntry>) =>
    updateSection(workspace, slug, sectionId, (entry) => entry && { ...entry, error: undefined, ...fields });

  return exclusive(workspace, slug, sectionId, async () => {
    const entry = requireEntry(readEntry(workspace, slug, sectionId));
    const { take } = entry;
    if (take.transcript) return readTranscript(workspace, entry);
    const abs = takeFile(workspace, take.audio);
    const file = narrationPaths(slug).section(sectionId).take(take.id).transcript;

    change({ status: "transcribing" });
    try {
      const { language, durationSeconds, words } = await transcribe({ abs, diarize: false });
      const transcript = { language, durationSeconds, words };
      if (takeWords(transcript).length === 0) {
        throw new Error("No speech was heard in this recording. Try recording it again.");
      }
      assertCurrent(workspace, slug, entry);
      writeRecord(workspace, file, transcript);
      change({ status: "editing", take: { ...take, transcript: file, language } });
      return transcript;
    } catch (error) {
      if (isCurrent(workspace, slug, entry)) change({ status: "recorded", error: errorText(error) });
      throw error;
    }
  });
}
