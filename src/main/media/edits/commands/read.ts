/** How every operation reads a source. What is left out here is lost in the result: its colours, its transparency, or its sync. */
import { rgbFilters, UNNAMED } from "../../../background/video-io/index.ts";
import { inputArgs } from "../../../render/ffmpeg/index.ts";
import { pictureOf, type ResolvedInput } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { short, when } from "./arguments.ts";

/** The part of a source that is read: the arguments before and after its input. */
export interface Cut {
  before: readonly string[];
  after: readonly string[];
}

const WHOLE: Cut = { before: [], after: [] };

/** The arguments that open a source. */
export const open = ({ abs, copy = abs, footage }: ResolvedInput, { before, after } = WHOLE): string[] => [
  ...before,
  ...(footage?.alphaDecoder ? ["-c:v", footage.alphaDecoder] : []),
  ...inputArgs(copy),
  ...after,
];

/** Frames a second of a source. A browser's recording states none. */
export const rateOf = (source: ResolvedInput): number => pictureOf(source)?.fps ?? 30;

/** Filters behind which each step knows a picture's colours. */
const knownColours = (source: ResolvedInput): string[] => [
  // Scaled, a palette would lose its colours and transparency.
  ...when(pictureOf(source)?.pixelFormat === "pal8", "format=rgba"),
  ...(source.footage?.colourNames ?? []),
];

/** The filters that a picture passes before all others. */
export const pictureFilters = (source: ResolvedInput): string[] => [
  // ffmpeg would write 1000 frames a second of moving pictures without a rate.
  ...when(source.info.hasVideo && pictureOf(source)?.fps === null, `fps=${rateOf(source)}`),
  ...knownColours(source),
];

/** Filters that make pixels square; none for those that are. */
export const squarePixels = ({ footage }: ResolvedInput): string[] =>
  when(footage && footage.pixelAspect !== 1, "scale=w=2*round(iw*sar/2):h=ih:flags=lanczos", "setsar=1");

/** The same for stills and joined clips: no player brings these to a screen's range and shape later. */
export function screenFilters(source: ResolvedInput): string[] {
  const { footage } = source;
  if (footage?.toneMap) {
    return [rgbFilters(footage, Math.round(footage.width * footage.pixelAspect), footage.height), "setsar=1"];
  }
  const isPng = pictureOf(source)?.codec === "png"; // It keeps the names that it came with.
  return [...knownColours(source), ...squarePixels(source), ...when(!isPng, UNNAMED)];
}

export const STEREO = "aformat=sample_rates=48000:channel_layouts=stereo";

/** Filters behind which picture and sound both last from the file's start to its end, and so stay in step. */
export const wholeLength = (duration: number, rate: number) => ({
  video: [
    `fps=${short(rate)}:start_time=0`,
    "tpad=stop=-1:stop_mode=clone",
    `trim=duration=${short(duration)}`,
  ],
  audio: ["apad", `atrim=end=${short(duration)}`],
});

/** The cut between two seconds, and its length. */
export function slice(
  { start = 0, end }: { start?: number; end?: number },
  { info: { duration } }: ResolvedInput,
): Cut & { length: number | null } {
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
