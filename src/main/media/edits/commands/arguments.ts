/** What the commands of all operations are made of. */
import type { LoudnessMeasurement } from "../../../../shared/narration/loudness.ts";
import type { ResolvedInput } from "../inputs.ts";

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
  /** The input that shows what is behind it, when its picture is to be encoded for a video. */
  seeThrough?: ResolvedInput;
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

/** A path as the value of a filter's option. ffmpeg unescapes it twice: as part of the graph, then as an option. */
export const filterValue = (path: string): string =>
  (process.platform === "win32" ? path.replaceAll("\\", "/") : path)
    .replace(/[\\':=]/g, "\\$&")
    .replace(/[\\'[\],;]/g, "\\$&");
