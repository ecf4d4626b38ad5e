/** How loud the microphone is, and what to make of it. Levels are in dBFS. */
import { clamp } from "../../../src/shared/base/numbers.ts";
import { Store } from "../../store.ts";

export const METER_FLOOR = -36;
export const IDEAL_LOW = -18;
export const IDEAL_HIGH = -6;
/** A level at or below this isn't speech. */
export const SILENCE_DB = -40;
const CLIP_DB = -1;
export const HISTORY = 56;
const NO_LEVEL = -100;

const RELEASE_MS = 300;
const STATUS_WINDOW_MS = 2000;
const MEASURE_MS = 33;
const HISTORY_MS = 60;

export interface Levels {
  /** The peak, rising at once and falling slowly. */
  level: number;
  /** The highest `level` of the last two seconds, if that was speech. */
  speech?: number;
  /** The highest peak of the last two seconds. */
  peak?: number;
  /** Earlier values of `level`, oldest first. */
  history: readonly number[];
}

const SILENT: Levels = { level: NO_LEVEL, history: Array<number>(HISTORY).fill(NO_LEVEL) };

const toDbfs = (amplitude: number) => 20 * Math.log10(Math.max(1e-8, Math.abs(amplitude)));

const measureBlock = (samples: Float32Array) =>
  toDbfs(samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0));

/** Where a level lies between `floor` and full scale, from 0 to 1. */
export const meterPosition = (db: number, floor = METER_FLOOR) => clamp((db - floor) / -floor, 0, 1);

export class LevelReading extends Store<Levels> {
  constructor() {
    super(SILENT);
  }

  /**
   * Begins to measure a source anew. Returns what to call at every display frame with the time in milliseconds: all
   * constants go by that time, so the display's rate doesn't matter.
   */
  begin(readSamples: () => Float32Array, startedAt: number): (now: number) => void {
    let { level, history } = SILENT;
    let recent: { time: number; level: number; peak: number }[] = [];
    let measuredAt = startedAt;
    let appendedAt = -Infinity;
    return (now) => {
      const elapsed = now - measuredAt;
      if (elapsed < MEASURE_MS) return;
      measuredAt = now;
      const peak = measureBlock(readSamples());
      level = peak >= level ? peak : level + (peak - level) * (1 - Math.exp(-elapsed / RELEASE_MS));
      recent = [...recent.filter(({ time }) => now - time <= STATUS_WINDOW_MS), { time: now, level, peak }];
      if (now - appendedAt > HISTORY_MS) {
        appendedAt = now;
        history = [...history.slice(1), level];
      }
      const highest = (key: "level" | "peak") => Math.max(...recent.map((entry) => entry[key]));
      const speech = highest("level");
      this.set({ level, speech: speech > SILENCE_DB ? speech : undefined, peak: highest("peak"), history });
    };
  }
}

export interface Verdict {
  tone: "good" | "warn" | "bad" | "idle";
  label: string;
  hint: string;
}

const VERDICTS = {
  clipping: {
    tone: "bad",
    label: "Too loud",
    hint: "Your voice is clipping. Move back from the mic or lower its input level.",
  },
  silent: { tone: "idle", label: "Listening", hint: "Say a sentence or two to check your level." },
  loud: {
    tone: "warn",
    label: "A little loud",
    hint: "Ease back from the mic a touch, or speak a little softer.",
  },
  good: {
    tone: "good",
    label: "Good level",
    hint: "Your voice is in the ideal range. Keep speaking naturally.",
  },
  quiet: {
    tone: "warn",
    label: "A little quiet",
    hint: "Move a little closer to the mic, or speak up slightly.",
  },
  faint: { tone: "bad", label: "Too quiet", hint: "Move closer to the mic or raise its input level." },
} satisfies Record<string, Verdict>;

/** The same verdict is always the same object. */
export function levelStatus({ speech, peak }: Pick<Levels, "speech" | "peak">): Verdict {
  if (peak !== undefined && peak >= CLIP_DB) return VERDICTS.clipping;
  if (speech === undefined || speech < SILENCE_DB) return VERDICTS.silent;
  if (speech > IDEAL_HIGH) return VERDICTS.loud;
  if (speech >= IDEAL_LOW) return VERDICTS.good;
  return speech >= IDEAL_LOW - 6 ? VERDICTS.quiet : VERDICTS.faint;
}
