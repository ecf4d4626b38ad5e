/** Cleaning and levelling one section: measure first, then apply one fixed gain, so that the voice never pumps. */
import { clamp } from "../../../shared/base/numbers.ts";
import {
  compressorFilter,
  filterNumber,
  levelFilters,
  levelGain,
  preGainFilters,
  type CleanupSettings,
} from "../../../shared/narration/cleanup.ts";
import {
  loudnessOf,
  parseLoudnorm,
  truePeakOf,
  type LoudnessMeasurement,
} from "../../../shared/narration/loudness.ts";
import type { ScriptSection } from "../../../shared/workspace/script.ts";
import { inputArgs, runFfmpeg } from "../../render/ffmpeg/index.ts";
import { existsInside, type Workspace } from "../../workspace/index.ts";
import { narrationPaths, playsTake } from "../session/files.ts";

export interface SectionLevel {
  /** After clean-up, in the unit that the settings level by. Null for silence. */
  measured: number | null;
  /** dB that make up for what the compressor takes. */
  trim: number;
}

/** Returns the workspace path of a section's best sound: the lossless cut of the take that it plays, else its audio. */
export function sourceFor({ root }: Workspace, slug: string, section: ScriptSection): string | undefined {
  const cut = playsTake(slug, section) ? narrationPaths(slug).section(section.id).cutAudio : undefined;
  return [cut, section.audio].find((file) => file && existsInside(root, file));
}

/** Plays a file through filters that report on it, and returns their report. */
export const analyse = (input: string, filters: readonly string[], signal: AbortSignal): Promise<string> =>
  runFfmpeg({ args: [...inputArgs(input), "-vn", "-af", filters.join(","), "-f", "null", "-"], signal });

/** The filter whose report `parseLoudnorm` reads. */
export const LOUDNESS_REPORT = "loudnorm=print_format=json";

/** Measures a file's loudness behind some filters. */
export const measure = async (
  input: string,
  filters: readonly string[],
  signal: AbortSignal,
): Promise<LoudnessMeasurement> => parseLoudnorm(await analyse(input, [...filters, LOUDNESS_REPORT], signal));

export async function measureSection(
  input: string,
  settings: CleanupSettings,
  signal: AbortSignal,
): Promise<SectionLevel> {
  const cleaning = preGainFilters(settings);
  const levelOf = settings.levelBy === "peak" ? truePeakOf : loudnessOf;
  const measured = levelOf(await measure(input, cleaning, signal));
  const compressor = compressorFilter(settings);
  if (!compressor || settings.levelBy !== "loudness" || measured === null) return { measured, trim: 0 };

  const gain = `volume=${filterNumber(levelGain(settings, measured))}dB`;
  const compressed = loudnessOf(await measure(input, [...cleaning, gain, compressor], signal));
  return { measured, trim: compressed === null ? 0 : settings.loudness - compressed };
}

/** LU that a levelled section may be off its target. The MP3 encoder takes up to half a unit more. */
const TOLERANCE = 0.25;
const MAX_PASSES = 3;
/** dB; speech that needs more than this would be squashed. */
const MAX_BOOST = 6;

/**
 * Writes the cleaned and levelled section as a WAV file. The limiter takes loudness from speech with high peaks, which
 * no measurement before it can tell: such a section is levelled again, with a boost that makes up for it.
 */
export async function levelSection(
  { input, output }: { input: string; output: string },
  { measured, trim }: SectionLevel,
  settings: CleanupSettings,
  signal: AbortSignal,
): Promise<void> {
  const chain = levelFilters(settings, measured, trim);
  // Silence, and sound too faint for the greatest gain, are meant to stay below the target.
  const aimsAtTarget =
    settings.levelBy === "loudness" &&
    measured !== null &&
    levelGain(settings, measured) === settings.loudness - measured;
  let boost = 0;
  for (let pass = 1; ; pass += 1) {
    const filters = [
      ...(boost === 0 ? chain : chain.toSpliced(-1, 0, `volume=${filterNumber(boost)}dB`)),
      "ebur128=framelog=verbose",
      `aresample=${settings.sampleRate}`,
    ];
    const args = [
      "-y",
      ...inputArgs(input),
      "-af",
      filters.join(","),
      "-ac",
      "1",
      "-c:a",
      "pcm_s16le",
      output,
    ];
    const missing = settings.loudness - integratedLoudness(await runFfmpeg({ args, signal }));
    if (!aimsAtTarget || pass === MAX_PASSES || !(Math.abs(missing) > TOLERANCE)) return;
    // The limiter swallows about half of a boost. A further pass only corrects, and mustn't overshoot.
    boost = clamp(boost + (pass === 1 ? 2 : 1) * missing, -MAX_BOOST, MAX_BOOST);
  }
}

/** LUFS from the summary of ffmpeg's `ebur128`; NaN when the sound was too short or too faint to be measured. */
function integratedLoudness(report: string): number {
  const loudness = Number([...report.matchAll(/\bI: *(\S+) LUFS/g)].at(-1)?.[1]);
  return loudness > -70 ? loudness : NaN;
}
