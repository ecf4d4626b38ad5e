/** What the commands of all operations are made of. */
import { extOf, kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { LoudnessMeasurement } from "../../../../shared/narration/loudness.ts";
import { KEEP_TIMES } from "../../../render/ffmpeg/index.ts";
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

/** Frames a second of a source. A browser's recording states none. */
export const rateOf = (source: ResolvedInput): number => pictureOf(source)?.fps ?? 30;

/** The filter that gives a rate to moving pictures without one: ffmpeg would write 1000 frames a second. */
export const steadyRate = ({ source, ext }: BuildContext): string[] =>
  when(
    kindOfExt(ext) === "video" && source.info.hasVideo && pictureOf(source)?.fps === null,
    `fps=${rateOf(source)}`,
  );

/** The filter that a PNG with a palette needs before it is scaled: its colours and transparency would be lost. */
export const withoutPalette = (source: ResolvedInput): string[] =>
  when(pictureOf(source)?.pixelFormat === "pal8", "format=rgba");

/** Filters behind which picture and sound both last from the file's start to its end, and so stay in step. */
export const wholeLength = (duration: number, rate: number) => ({
  video: [
    `fps=${short(rate)}:start_time=0`,
    "tpad=stop=-1:stop_mode=clone",
    `trim=duration=${short(duration)}`,
  ],
  audio: [KEEP_TIMES, "apad", `atrim=end=${short(duration)}`],
});

export const STEREO = "aformat=sample_rates=48000:channel_layouts=stereo";

export const CROP_TO_EVEN = "crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0";

/** Filters for what the output's encoder can't take as it is: no frame rate, or an odd side, which loses a pixel. */
export function encodable(context: BuildContext): string[] {
  const { source, ext } = context;
  const picture = pictureOf(source);
  const isOdd = picture && (picture.width % 2 === 1 || picture.height % 2 === 1);
  return [
    ...steadyRate(context),
    ...when(isOdd && kindOfExt(ext) === "video" && ext !== "webm", CROP_TO_EVEN),
  ];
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
