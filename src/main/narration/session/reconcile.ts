import { estimateSpeechSeconds } from "../../../shared/base/times.ts";
import type { NarrationEntry, NarrationSession, NarrationStep } from "../../../shared/narration/session.ts";
import { editsHash } from "../../../shared/narration/take-edits.ts";
import { asNarrated, type Script, type ScriptSection } from "../../../shared/workspace/script.ts";
import { playsTake } from "./files.ts";
import { isManual, speakerOf } from "./script.ts";
import { entryOf } from "./session.ts";

/**
 * Brings a session in line with its script, which changes without it. Returns the session, and one step for each
 * section that a person records. The entry of a section that has gone stays as it is: a checkout, a sync or an undo may
 * bring the section back.
 */
export function reconcileSession({
  slug,
  session: stored,
  script,
  exists,
  running,
}: {
  slug: string;
  session: NarrationSession;
  script: Script;
  exists: (file: string) => boolean;
  /** Ids of the sections that a job works on. */
  running: ReadonlySet<string>;
}): { session: NarrationSession; steps: NarrationStep[] } {
  const entries = Object.values(stored.sections).map((entry) => {
    const section = script.sections.find(({ id }) => id === entry.sectionId);
    if (!section) return entry;
    if (!isManual(script, section)) return { ...entry, detached: true };
    return reconcileEntry(entry, section, running);
  });
  const session = {
    ...stored,
    sections: Object.fromEntries(entries.map((entry) => [entry.sectionId, entry])),
  };

  const manual = asNarrated(script).sections.filter((section) => isManual(script, section));
  const steps = manual.map((section, index) => ({
    sectionId: section.id,
    index,
    total: manual.length,
    speakerId: section.speakerId,
    speakerName: speakerOf(script, section)?.name ?? "Speaker",
    ...recordingOf({ slug, section, entry: entryOf(session, section.id), exists }),
  }));
  return { session, steps };
}

const isCommitted = ({ status }: NarrationEntry) => status === "kept" || status === "mastered";

function reconcileEntry(
  stored: NarrationEntry,
  section: ScriptSection,
  running: ReadonlySet<string>,
): NarrationEntry {
  const entry = { ...stored, speakerId: section.speakerId };
  if (entry.detached) entry.detached = false;
  // The app ended during the transcription.
  if (entry.status === "transcribing" && !running.has(section.id)) entry.status = "recorded";

  if (isCommitted(entry) && !section.take) {
    entry.status = "editing";
    delete entry.committedHash;
  }
  const wasRewritten = entry.scriptText.trim() !== section.text.trim();
  if (wasRewritten && !section.take) entry.scriptChanged = true;
  else delete entry.scriptChanged;
  return entry;
}

function recordingOf({
  slug,
  section,
  entry,
  exists,
}: {
  slug: string;
  section: ScriptSection;
  entry: NarrationEntry | undefined;
  exists: (file: string) => boolean;
}) {
  const { take } = section;
  const audio = section.audio && exists(section.audio) ? section.audio : undefined;
  // With the script's own take: an earlier version of the script has the words of an earlier one.
  const isOutdated =
    take &&
    entry &&
    playsTake(slug, section) &&
    entry.committedHash !== editsHash({ takeId: take.id, edits: entry.edits });
  const isDone = Boolean(audio && (take || !entry) && !isOutdated);
  const recordedText = take?.scriptText ?? entry?.scriptText ?? section.text;
  return {
    text: entry?.scriptChanged ? section.text : recordedText,
    estimateSeconds: estimateSpeechSeconds(recordedText),
    durationSeconds: isDone ? section.durationSeconds : entry?.take.durationSeconds,
    state: isDone ? "done" : stateOf(entry),
    audio,
    video: take?.video,
    takeId: take?.id,
    mastered: isDone && (!take || Boolean(take.masteredAt)),
    session: entry,
  } satisfies Partial<NarrationStep>;
}

function stateOf(entry: NarrationEntry | undefined): NarrationStep["state"] {
  if (!entry) return "not-recorded";
  return entry.status === "recorded" || entry.status === "transcribing" ? "recorded" : "needs-review";
}
