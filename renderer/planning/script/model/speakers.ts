import { speakerMode, type Script, type Speaker } from "../../../../src/shared/workspace/script.ts";

/** Who is to read: a voice of the speech service, or a person who records. */
export type SpeakerChoice =
  { kind: "voice"; voiceId: string; name: string } | { kind: "manual"; name: string };

/** What a speaker that has to be created gets. It is made before an edit, which may run more than once. */
export type NewSpeaker = Pick<Speaker, "id" | "colors">;

export const findSpeaker = ({ speakers }: Script, id: string | undefined) =>
  speakers.find((speaker) => speaker.id === id);

/** Whether a speaker already is this choice. */
export function sameVoice(speaker: Speaker | undefined, choice: SpeakerChoice): boolean {
  if (!speaker || speakerMode(speaker) !== choice.kind) return false;
  const plain = (name: string) => name.trim().toLowerCase();
  return choice.kind === "voice"
    ? speaker.voiceId === choice.voiceId
    : plain(speaker.name) === plain(choice.name);
}

export const speakerFor = (choice: SpeakerChoice, { id, colors }: NewSpeaker): Speaker =>
  choice.kind === "voice"
    ? { id, name: choice.name, kind: "voice", voiceId: choice.voiceId, voiceName: choice.name, colors }
    : { id, name: choice.name.trim(), kind: "manual", colors };

/** The script with this speaker in place of the one with its id, or at the end of the list. */
export const withSpeaker = (script: Script, speaker: Speaker): Script => ({
  ...script,
  speakers: findSpeaker(script, speaker.id)
    ? script.speakers.map((other) => (other.id === speaker.id ? speaker : other))
    : [...script.speakers, speaker],
});

export function withoutUnusedSpeakers(script: Script): Script {
  const used = new Set(script.sections.map(({ speakerId }) => speakerId));
  return { ...script, speakers: script.speakers.filter(({ id }) => used.has(id)) };
}

export const speakerName = (speaker: Speaker) =>
  speakerMode(speaker) === "voice" ? speaker.voiceName || speaker.name : speaker.name || "Speaker";

/** As a section's row names its speaker. */
export const speakerLabel = (speaker: Speaker) =>
  speakerMode(speaker) === "manual" ? speaker.name : speakerName(speaker);
