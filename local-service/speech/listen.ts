/*
 * Finds where a recording has speech by its loudness alone. ffmpeg turns the recording into mono
 * samples, each hundredth of a second gets a level in decibels, and loud steps close to each other
 * grow into stretches. Those become numbered tokens with spacing tokens between them, timed in
 * seconds.
 */
import { inputArgs } from "../../src/main/render/ffmpeg/index.ts";
import { clamp } from "../../src/shared/base/numbers.ts";
import { ffmpegOutput } from "../ffmpeg.ts";
import { samplesOf } from "./speak.ts";

const RATE = 8000;
/** Levels are measured, and lengths counted, in hundredths of a second. */
const STEP = RATE / 100;
/**
 * In hundredths of a second: quiet under 0.15 s doesn't split a stretch, stretches under 0.08 s
 * are dropped, and 0.7 s of quiet ends a sentence.
 */
const SHORTEST_GAP = 15;
const SHORTEST_STRETCH = 8;
const SENTENCE_PAUSE = 70;

/** A transcript that recognises no words: it has one token, "(speech-1)", for each spoken stretch. */
export async function transcribe(recording: Uint8Array, speaker: string | null) {
  const args = [...inputArgs("recording"), "-vn", "-ac", "1", "-ar", `${RATE}`, "-f", "s16le", "samples"];
  const samples = samplesOf(await ffmpegOutput(args, { recording }));
  const words = spokenStretches(samples).flatMap(({ start, end }, index, all) => {
    // Infinity gives the last token its full stop and no spacing after it. With stretches 20 to 60
    // and 140 to 200, the pause of 80 makes the first "(speech-1).", from 0.2 to 0.6 s.
    const next = all[index + 1]?.start ?? Infinity;
    const text = `(speech-${index + 1})${next - end >= SENTENCE_PAUSE ? "." : ""}`;
    const word = { text, start: start / 100, end: end / 100, type: "word", speaker_id: speaker };
    return next === Infinity
      ? [word]
      : [word, { ...word, text: " ", start: word.end, end: next / 100, type: "spacing" }];
  });
  return { language_code: "eng", audio_duration_secs: samples.length / RATE, words };
}

/** What stands 10 dB above the recording's own quiet, or is loud in any case. */
function spokenStretches(samples: Int16Array): { start: number; end: number }[] {
  const levels = Array.from({ length: Math.floor(samples.length / STEP) }, (_, index) => {
    const power = samples
      .subarray(index * STEP, (index + 1) * STEP)
      .reduce((sum, sample) => sum + sample ** 2, 0);
    // Full scale is 0 dB. The tiny addend keeps the logarithm finite, so digital silence is -100
    // dB.
    return 10 * Math.log10(power / STEP / 32768 ** 2 + 1e-10);
  });
  // The level a tenth of the way up the sorted list counts as the quiet; an empty recording has
  // none.
  const quiet = levels.toSorted((a, b) => a - b)[Math.floor(levels.length / 10)] ?? 0;
  // A quiet of -50 dB gives -40; digital silence gives -55, not -90.
  const threshold = clamp(quiet + 10, -55, -25);
  const found: { start: number; end: number }[] = [];
  for (const [at, level] of levels.entries()) {
    if (level < threshold) continue;
    const last = found.at(-1);
    // The end is exclusive, so the difference is the number of quiet steps in between.
    if (last && at - last.end < SHORTEST_GAP) last.end = at + 1;
    else found.push({ start: at, end: at + 1 });
  }
  // Comes after the joining, so that short bursts close together count as one stretch.
  return found.filter(({ start, end }) => end - start >= SHORTEST_STRETCH);
}
