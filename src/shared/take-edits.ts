import type { SpeechWord } from "./word-timings.ts";

/** What was heard in a take, as it is kept beside it. */
export interface TakeTranscript {
  language: string;
  durationSeconds: number;
  words: SpeechWord[];
}

/** What the user does to a take. Words are counted from 0 through the take's word list. */
export interface TakeEdits {
  removed: number[];
  /** For a kept word, the seconds of silence to keep before the next kept word. */
  pauses: Record<string, number>;
  /** Trims the silence before the first and after the last kept word. */
  trimEnds: boolean;
  /** The user's own start and end, in seconds of the take. */
  trimStart?: number;
  trimEnd?: number;
}

/** Seconds of a take. */
export interface TimeRange {
  start: number;
  end: number;
}

export const EMPTY_EDITS: Readonly<TakeEdits> = { removed: [], pauses: {}, trimEnds: true };
