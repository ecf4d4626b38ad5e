/** Footage as ffmpeg sees it: what a file holds, and its raw frames through pipes. */
export {
  compositeEncodeArgs,
  decodeArgs,
  evenSize,
  matteClipArgs,
  matteEncodeArgs,
  rgbFilters,
  type PixelFormat,
} from "./arguments.ts";
export { FrameReader, FrameWriter, readPictures, removeQuietly } from "./pipes.ts";
export {
  measureDurationSeconds,
  probeMedia,
  probeVideo,
  summarizeProbe,
  type FootageInfo,
  type ProbeStream,
  type ProbeSummary,
} from "./probe.ts";
