import { stableJson } from "../base/hash.ts";
import { speakerMode, type Script, type ScriptSection } from "../workspace/script.ts";

/**
 * Sections that carry the user's own voice are locked: a recorded take, or a slice of a transcribed recording.
 * These rules tell whether a change touches one, and what a save may keep.
 */

/** What a recorded take decides about its section. */
const TAKE_FIELDS = [
  "text",
  "audio",
  "alignment",
  "transcript",
  "durationSeconds",
  "take",
] as const satisfies readonly (keyof ScriptSection)[];

/** Names each locked section that the later script removed or changed. */
export function lockedChanges({ before, after }: { before: Script; after: Script }): string[] {
  const later = new Map(after.sections.map((section) => [section.id, section]));
  return before.sections.flatMap((section) => {
    if (!section.take && !section.recording) return [];
    const namesake = later.get(section.id);
    if (!namesake) return [`${section.id} was removed`];
    return isIntact(section, namesake) ? [] : [`${section.id} was changed`];
  });
}

function isIntact(before: ScriptSection, after: ScriptSection): boolean {
  const sameWords = before.text === after.text && before.speakerId === after.speakerId;
  if (before.take) return sameWords && before.take.id === after.take?.id && before.audio === after.audio;
  const [slice, now] = [before.recording!, after.recording];
  // The user unlinks a section from the recording by giving it a voice; it remembers where it was.
  if (!now) return after.transcribed?.start === slice.start;
  return sameWords && slice.start === now.start && slice.end === now.end && slice.path === now.path;
}

/** The section as it was before its take, with the written text. */
export const releaseTake = (section: ScriptSection): ScriptSection =>
  section.take ? withTakeFields(section, { text: section.take.scriptText }) : section;

/**
 * The script to write when a page saves: a page may hold an older copy, so recorded takes stay as they are on
 * disk. Only giving the section another kind of speaker lets a take go. Returns `incoming` itself when it can
 * be written as it is.
 */
export function preserveTakes({ disk, incoming }: { disk: Script; incoming: Script }): Script {
  const stored = new Map(disk.sections.map((section) => [section.id, section]));
  const speakers = new Map(incoming.speakers.map((speaker) => [speaker.id, speaker]));
  const sections = incoming.sections.map((section) => {
    const onDisk = stored.get(section.id);
    if (!onDisk) return section;
    if (!onDisk.take) return section.take ? { ...releaseTake(section), text: onDisk.text } : section;
    const released = !section.take && speakerMode(speakers.get(section.speakerId)) !== "manual";
    const unchanged = TAKE_FIELDS.every((field) => stableJson(section[field]) === stableJson(onDisk[field]));
    return released || unchanged ? section : withTakeFields(section, onDisk);
  });
  const changed = sections.some((section, index) => section !== incoming.sections[index]);
  return changed ? { ...incoming, sections } : incoming;
}

/** The section with every field of a take replaced; those that the source lacks go. */
function withTakeFields(section: ScriptSection, source: Partial<ScriptSection>): ScriptSection {
  const fields = new Map<string, unknown>(Object.entries(section));
  for (const field of TAKE_FIELDS) {
    if (source[field] === undefined) fields.delete(field);
    else fields.set(field, source[field]);
  }
  return Object.fromEntries(fields) as unknown as ScriptSection;
}
