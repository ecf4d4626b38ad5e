/** The voice-training file: all sections in one lossless file, equally loud and hardly filtered. */
import { clamp } from "../../../shared/base/numbers.ts";
import {
  TRAINING_FILTERS,
  TRAINING_PEAK,
  TRAINING_SECTION_LOUDNESS,
} from "../../../shared/narration/cleanup.ts";
import { loudnessOf, parseLoudnorm, truePeakOf } from "../../../shared/narration/loudness.ts";
import type { TrainingQuality } from "../../../shared/narration/session.ts";
import { probeDurationSeconds } from "../../render/ffmpeg/index.ts";
import { concatChain, runGraph, type GraphRun } from "../encoding.ts";
import { analyse, LOUDNESS_REPORT, measure } from "./master.ts";

/** Seconds of silence between two sections. */
const COMBINED_GAP = 0.5;
/** dBTP from which a recording counts as clipped. */
const CLIP_PEAK = -0.3;
const NOISE_REPORT = "astats=measure_perchannel=none";

/** LUFS and dBTP behind the training filters; null for silence. */
interface Level {
  loudness: number | null;
  peak: number | null;
}

/** Paths are absolute. */
export async function makeTrainingFile(
  inputs: readonly string[],
  output: string,
  signal: AbortSignal,
): Promise<TrainingQuality> {
  const levels: Level[] = [];
  // Of each section: the silence between them would be the floor of the whole file.
  const floors: (number | null)[] = [];
  let clippedSections = 0;
  for (const input of inputs) {
    const rawPeak = truePeakOf(await measure(input, [], signal));
    if (rawPeak !== null && rawPeak >= CLIP_PEAK) clippedSections += 1;
    const report = await analyse(input, [...TRAINING_FILTERS, NOISE_REPORT, LOUDNESS_REPORT], signal);
    const filtered = parseLoudnorm(report);
    floors.push(parseNoiseFloor(report));
    levels.push({ loudness: loudnessOf(filtered), peak: truePeakOf(filtered) });
  }
  const gains = trainingGains(levels);
  await runGraph(combineGraph(inputs, gains, output), signal);
  const heard = floors.flatMap((floor, index) => (floor === null ? [] : [floor + gains[index]!]));
  const noiseFloorDb = heard.length === 0 ? null : Math.min(...heard);
  return { durationSeconds: (await probeDurationSeconds(output)) ?? 0, noiseFloorDb, clippedSections };
}

/** Returns each section's gain in dB: all are matched in loudness, then moved together until the highest peak fits. */
export function trainingGains(levels: readonly Level[]): number[] {
  const matching = levels.map(({ loudness }) =>
    loudness === null ? 0 : clamp(TRAINING_SECTION_LOUDNESS - loudness, -20, 30),
  );
  const peaks = levels.flatMap(({ peak }, index) => (peak === null ? [] : [peak + matching[index]!]));
  const overall = peaks.length === 0 ? 0 : TRAINING_PEAK - Math.max(...peaks);
  return matching.map((gain) => Number((gain + overall).toFixed(3)));
}

function combineGraph(inputs: readonly string[], gains: readonly number[], output: string): GraphRun {
  const sections = gains.map((gain, index) => {
    const filters = [
      ...TRAINING_FILTERS,
      `volume=${gain}dB`,
      "aresample=48000",
      "aformat=channel_layouts=mono",
    ];
    if (index < gains.length - 1) filters.push(`apad=pad_dur=${COMBINED_GAP}`);
    return `[${index}:a]${filters.join(",")}[p${index}]`;
  });
  return {
    inputs,
    chains: [...sections, `${concatChain(gains.map((_, index) => `[p${index}]`))}[out]`],
    outputs: ["-map", "[out]", "-ar", "48000", "-c:a", "pcm_s24le", output],
  };
}

/** Reads the last noise floor from the report of ffmpeg's `astats`. Null for digital silence. */
export function parseNoiseFloor(report: string): number | null {
  const floor = Number([...report.matchAll(/Noise floor dB: *(\S+)/g)].at(-1)?.[1]);
  return Number.isFinite(floor) ? floor : null;
}
