import { hashString } from "../base/hash.ts";
import type { WordTiming } from "../transcript.ts";

/** Who says what, section by section. */
export interface Script {
  title: string;
  speakers: Speaker[];
  sections: ScriptSection[];
  /** The user's own recording that the script was transcribed from. */
  recording?: ScriptRecording;
}

export interface Speaker {
  id: string;
  name: string;
  /** Spoken by a voice of the speech service, recorded by a person, or heard in the transcribed recording. */
  kind?: "voice" | "manual" | "transcription";
  voiceId?: string;
  voiceName?: string;
  colors?: [string, string];
}

export interface ScriptSection {
  /** Storyboard scenes refer to it. */
  id: string;
  speakerId: string;
  text: string;
  /** Workspace path of the narration. */
  audio?: string;
  durationSeconds?: number;
  /** Workspace path of the timing file beside the narration. */
  alignment?: string;
  /** Counted from the start of the section's audio. */
  transcript?: WordTiming[];
  /** `spokenKey` of a voice's narration. */
  spoken?: string;
  /** The slice of the script's recording that this section is. Such a section's words can't be edited. */
  recording?: RecordingSlice;
  /** What the section was before it was unlinked from the recording, so that it can return. */
  transcribed?: TranscribedSlice;
  /** The user's take for this section. */
  take?: SectionTake;
}

/** Seconds of a recording, rounded to 1 ms. */
export interface RecordingSlice {
  path: string;
  start: number;
  end: number;
}

export interface TranscribedSlice extends RecordingSlice {
  text: string;
  speakerId: string;
  speakerName?: string;
  transcript?: WordTiming[];
}

export interface SectionTake {
  id: string;
  /** The section's text before the spoken words took its place. */
  scriptText: string;
  /** Workspace path of the camera video. */
  video?: string;
  recordedAt: string;
  masteredAt?: string;
}

export interface ScriptRecording {
  path: string;
  kind: "video" | "audio";
  /** Workspace path of the word-level transcript. */
  transcript: string;
  transcribedAt: string;
  durationSeconds: number;
  language?: string;
  /** Workspace paths of the recordings that this one came in place of: a film may still play them. */
  replaced?: string[];
  /** Seconds that deleted sections cut out, sorted by start. */
  removed?: { start: number; end: number }[];
}

export type SpeakerMode = "manual" | "transcription" | "voice" | "unset";

/** How a speaker's lines get their sound. A stored `kind` counts before a voice id. */
export function speakerMode(speaker: Pick<Speaker, "kind" | "voiceId"> | null | undefined): SpeakerMode {
  if (speaker?.kind === "manual" || speaker?.kind === "transcription") return speaker.kind;
  return speaker?.kind === "voice" || speaker?.voiceId ? "voice" : "unset";
}

type Cast = Pick<Script, "speakers">;

/** Names what a voice says, to tell later whether the words or the voice have changed. */
export const spokenKey = (text: string, voiceId: string | undefined): string =>
  hashString(`${voiceId} ${text.trim().replaceAll(/\s+/g, " ")}`);

/** Whether a section's narration has other words or another voice than the section has now. */
export function isOutdated({ take, spoken, text, speakerId }: ScriptSection, { speakers }: Cast): boolean {
  const speaker = speakers.find(({ id }) => id === speakerId);
  return !take && spoken !== undefined && spoken !== spokenKey(text, speaker?.voiceId);
}

/** The section without its sound, and what was measured from it. */
export function withoutAudio(section: ScriptSection): ScriptSection {
  const {
    audio: _audio,
    alignment: _alignment,
    transcript: _transcript,
    durationSeconds: _seconds,
    spoken: _spoken,
    ...rest
  } = section;
  return rest;
}

/** The script as far as it is narrated: outdated sounds count as none. It is for reading only. */
export const asNarrated = (script: Script): Script => ({
  ...script,
  sections: script.sections.map((section) => (isOutdated(section, script) ? withoutAudio(section) : section)),
});

/** The sections that a person has to record, those that are recorded, and of these the ones not yet mastered. */
export function manualNarration({ script, exists }: { script: Script; exists: (path: string) => boolean }): {
  manual: ScriptSection[];
  recorded: ScriptSection[];
  unmastered: ScriptSection[];
} {
  const speakers = new Map(script.speakers.map((speaker) => [speaker.id, speaker]));
  const manual = asNarrated(script).sections.filter(
    ({ speakerId }) => speakerMode(speakers.get(speakerId)) === "manual",
  );
  const recorded = manual.filter(({ audio }) => audio && exists(audio));
  return { manual, recorded, unmastered: recorded.filter(({ take }) => take && !take.masteredAt) };
}

/** The sections that a batch of narration goes through: the named ones, else all whose words have no sound yet. */
export const sectionsToNarrate = ({
  script,
  ids,
  exists,
}: {
  script: Script;
  ids: readonly string[];
  exists: (path: string) => boolean;
}): ScriptSection[] =>
  asNarrated(script).sections.filter(({ id, recording, audio }) =>
    ids.length > 0 ? ids.includes(id) : !recording && !(audio && exists(audio)),
  );

/** Why a batch skips a section; undefined for one that a voice can speak. */
export function whyNotNarrated(
  { speakers }: Cast,
  { recording, take, text, speakerId }: ScriptSection,
): string | undefined {
  if (recording) return "from the user's recording";
  if (!text.trim()) return "no words";
  const speaker = speakers.find(({ id }) => id === speakerId);
  if (speakerMode(speaker) === "manual") return `${speaker?.name || "a manual speaker"} records it`;
  if (take) return "from the user's recording"; // Its speaker was made a voice by an edit of the file.
  return speakerMode(speaker) === "voice" && speaker?.voiceId ? undefined : "no voice chosen";
}

export function requireSection(script: Script, sectionId: string): ScriptSection {
  const section = script.sections.find(({ id }) => id === sectionId);
  if (!section) throw new Error("That script section no longer exists.");
  return section;
}
