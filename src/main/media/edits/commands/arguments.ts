/** What the commands of all operations are made of. */
import { extOf, kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { LoudnessMeasurement } from "../../../../shared/narration/loudness.ts";
import { pictureOf, type ResolvedInput } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";

export interface BuildContext {
  inputs: readonly ResolvedInput[];
  /** The first input. */
  source: ResolvedInput;
  /** A file whose extension decides the encoding, or a folder for stills. */
  output: string;
  /** The output's extension. */
  ext: string;
  /** For what one pass leaves to the next. */
  workFile: string;
  measurement?: LoudnessMeasurement;
}

export interface Build {
  /** The arguments of each ffmpeg run. */
  passes: string[][];
  /** The output's expected length in seconds. */
  duration: number | null;
}

/** A number with at most six decimals. */
export const short = (value: number): string => String(Number(value.toFixed(6)));

export const even = (pixels: number): number => Math.max(2, pixels - (pixels % 2));

/** The items, when the condition holds. */
export const when = (condition: unknown, ...items: string[]): string[] => (condition ? items : []);

/** A filter option with its chain; nothing for an empty chain. */
export const chain = (option: "-vf" | "-af", filters: readonly string[]): string[] =>
  when(filters.length > 0, option, filters.join(","));

export const STEREO = "aformat=sample_rates=48000:channel_layouts=stereo";

export const CROP_TO_EVEN = "crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0";

/** The filter that takes a pixel off an odd side, when the source has one and the output's encoder would refuse it. */
export function evenSides({ source, ext }: BuildContext): string[] {
  const picture = pictureOf(source);
  const isOdd = picture && (picture.width % 2 === 1 || picture.height % 2 === 1);
  return when(isOdd && kindOfExt(ext) === "video" && ext !== "webm", CROP_TO_EVEN);
}

export const keepsFormat = ({ source, ext }: BuildContext): boolean => extOf(source.abs) === ext;

/** The arguments that cut a stretch out of a source: `before` precedes the input, `after` follows it. */
export function slice(
  { start = 0, end }: { start?: number; end?: number },
  { info: { duration } }: ResolvedInput,
) {
  if (end !== undefined && end <= start)
    throw new OperationError(`end (${end}s) must be after start (${start}s).`);
  if (duration !== null && start >= duration) {
    throw new OperationError(`start (${start}s) is past the end of the file (${short(duration)}s).`);
  }
  const stop = Math.min(end ?? Infinity, duration ?? Infinity);
  return {
    before: when(start > 0, "-ss", short(start)),
    after: end === undefined ? [] : ["-t", short(end - start)],
    length: stop === Infinity ? null : stop - start,
  };
}

/** A path as the value of a filter's option. ffmpeg unescapes it twice: as part of the graph, then as an option. */
export const filterValue = (path: string): string =>
  (process.platform === "win32" ? path.replaceAll("\\", "/") : path)
    .replace(/[\\':=]/g, "\\$&")
    .replace(/[\\'[\],;]/g, "\\$&");
