/** Edits of one section. Each may be laid over a newer script, in which its section is gone or locked. */
import { releaseTake } from "../../../../src/shared/narration/recorded-sections.ts";
import { DEFAULT_ELEVENLABS_VOICE } from "../../../../src/shared/voices.ts";
import {
  speakerMode,
  type Script,
  type ScriptSection,
  type Speaker,
} from "../../../../src/shared/workspace/script.ts";
import { colorsFor } from "../orb/paint.ts";
import { detachFromRecording, reattachToRecording, withSlice } from "./recording.ts";
import {
  findSpeaker,
  sameVoice,
  speakerFor,
  withoutUnusedSpeakers,
  withSpeaker,
  type NewSpeaker,
  type SpeakerChoice,
} from "./speakers.ts";

const findSection = ({ sections }: Script, id: string | undefined) =>
  sections.find((section) => section.id === id);

const withSection = (script: Script, section: ScriptSection): Script => ({
  ...script,
  sections: script.sections.map((other) => (other.id === section.id ? section : other)),
});

export function setText(script: Script, sectionId: string, text: string): Script {
  const section = findSection(script, sectionId);
  return !section || section.recording || section.take ? script : withSection(script, { ...section, text });
}

/** An empty section below another or at the end, read by the speaker above or else the first who can read. */
export function addSection(script: Script, id: string, afterId?: string): Script {
  const above = findSection(script, afterId);
  const canRead = (speaker: Speaker | undefined) => speaker && speakerMode(speaker) !== "transcription";
  const known = [findSpeaker(script, above?.speakerId), ...script.speakers].find(canRead);
  const speaker =
    known ??
    speakerFor(
      { kind: "voice", ...DEFAULT_ELEVENLABS_VOICE },
      { id: "narrator", colors: colorsFor("narrator") },
    );
  const index = above ? script.sections.indexOf(above) + 1 : script.sections.length;
  return {
    ...(known ? script : withSpeaker(script, speaker)),
    sections: script.sections.toSpliced(index, 0, { id, speakerId: speaker.id, text: "" }),
  };
}

/** Brings a section back that `before` still had, to its place there and with its speaker. */
export function restoreSection(script: Script, before: Script, id: string): Script {
  const at = before.sections.findIndex((section) => section.id === id);
  const section = before.sections[at];
  if (!section || findSection(script, id)) return script;
  const above = before.sections.slice(0, at).findLast((other) => findSection(script, other.id));
  const index = script.sections.findIndex((other) => other.id === above?.id) + 1;
  const speaker = findSpeaker(before, section.speakerId);
  const isGone = speaker && !findSpeaker(script, speaker.id);
  return {
    ...withSlice(isGone ? withSpeaker(script, speaker) : script, section),
    sections: script.sections.toSpliced(index, 0, section),
  };
}

/** Gives a section to a speaker of the script, or to this new one. Generated narration stays. */
export function assignSpeaker(script: Script, sectionId: string, speaker: Speaker): Script {
  const section = findSection(script, sectionId);
  if (!section) return script;
  const moved = section.recording
    ? detachFromRecording(section, findSpeaker(script, section.speakerId)?.name)
    : speakerMode(speaker) === "manual"
      ? section
      : releaseTake(section);
  const cast = findSpeaker(script, speaker.id) ? script : withSpeaker(script, speaker);
  return withoutUnusedSpeakers(withSection(cast, { ...moved, speakerId: speaker.id }));
}

/** Reuses a speaker who is this choice. One who reads only this section is rewritten in place and keeps its picture. */
export function chooseSpeaker(
  script: Script,
  sectionId: string,
  choice: SpeakerChoice,
  fresh: NewSpeaker,
): Script {
  const known = script.speakers.find((speaker) => sameVoice(speaker, choice));
  if (known) return assignSpeaker(script, sectionId, known);

  const current = findSpeaker(script, findSection(script, sectionId)?.speakerId);
  const isShared = script.sections.some(({ id, speakerId }) => id !== sectionId && speakerId === current?.id);
  if (!current || isShared || current.kind === "transcription") {
    return assignSpeaker(script, sectionId, speakerFor(choice, fresh));
  }
  const rewritten = speakerFor(choice, { id: current.id, colors: current.colors ?? fresh.colors });
  return assignSpeaker(withSpeaker(script, rewritten), sectionId, rewritten);
}

export function returnToRecording(script: Script, sectionId: string): Script {
  const section = findSection(script, sectionId);
  if (!section?.transcribed) return script;
  const { speakerId: id, speakerName } = section.transcribed;
  const speaker = findSpeaker(script, id) ?? { id, name: speakerName || "Presenter", kind: "transcription" };
  return withoutUnusedSpeakers(withSection(withSpeaker(script, speaker), reattachToRecording(section)));
}
