import type {
  NarrationEntry,
  NarrationSession,
  NarrationSnapshot,
  NarrationStep,
} from "../../../src/shared/narration/session.ts";
import { editsHash, EMPTY_EDITS, type TakeTranscript } from "../../../src/shared/narration/take-edits.ts";

/** The text as it is heard: from 0.5 s on, a word of 0.3 s every 0.4 s. Each "…" is a further second of silence. */
export function transcript(text: string): TakeTranscript {
  let tenths = 5;
  const words = text.split(/\s+/).flatMap((word) => {
    const start = tenths;
    tenths += word === "…" ? 10 : 4;
    return word === "…" ? [] : [{ text: word, start: start / 10, end: (start + 3) / 10, type: "word" }];
  });
  return { durationSeconds: (tenths + 6) / 10, words };
}

/** A section whose take, if it has one, is `<sectionId>.wav`. One that is done was committed without edits. */
export function step(
  sectionId: string,
  state: NarrationStep["state"],
  { seconds = 4, ...changes }: Partial<NarrationStep> & { seconds?: number } = {},
): NarrationStep {
  const takeId = `take-${sectionId}`;
  const text = changes.text ?? `The words of ${sectionId}.`;
  const session: NarrationEntry = {
    sectionId,
    status: state === "done" ? "kept" : state === "recorded" ? "recorded" : "editing",
    scriptText: text,
    speakerId: "ada",
    take: {
      id: takeId,
      recordedAt: "2026-01-02T03:04:05.000Z",
      audio: `${sectionId}.wav`,
      durationSeconds: seconds,
      transcript: state === "recorded" ? undefined : `${takeId}.json`,
    },
    edits: EMPTY_EDITS,
    committedHash: state === "done" ? editsHash({ takeId, edits: EMPTY_EDITS }) : undefined,
  };
  return {
    ...{
      sectionId,
      index: 0,
      total: 1,
      speakerId: "ada",
      speakerName: "Ada",
      text,
      estimateSeconds: 12,
      state,
      mastered: false,
    },
    ...(state !== "not-recorded" && { session, durationSeconds: seconds }),
    ...(state === "done" && { audio: `${sectionId}.wav`, takeId }),
    ...changes,
  };
}

/** Of the video "trip". */
export const snapshot = (
  steps: NarrationStep[],
  session: Partial<NarrationSession> = {},
): NarrationSnapshot => ({
  slug: "trip",
  title: "Trip",
  steps: steps.map((step, index) => ({ ...step, index, total: steps.length })),
  session: {
    version: 1,
    options: {},
    sections: Object.fromEntries(
      steps.flatMap(({ sectionId, session }) => (session ? [[sectionId, session]] : [])),
    ),
    ...session,
  },
});

/** A WAV file of a tone that swells and fades like syllables, up to -12 dBFS. */
export function sound(seconds: number, rate = 8000): Uint8Array {
  const samples = Int16Array.from({ length: seconds * rate }, (_, index) => {
    const time = index / rate;
    return 8200 * Math.sin(2 * Math.PI * 220 * time) * Math.sin(2.5 * Math.PI * time) ** 2;
  });
  const header = Buffer.from("RIFF....WAVEfmt \x10\0\0\0\x01\0\x01\0........\x02\0\x10\0data....", "latin1");
  header.writeUInt32LE(36 + samples.byteLength, 4);
  header.writeUInt32LE(rate, 24);
  header.writeUInt32LE(rate * 2, 28);
  header.writeUInt32LE(samples.byteLength, 40);
  return new Uint8Array(Buffer.concat([header, new Uint8Array(samples.buffer)]));
}
