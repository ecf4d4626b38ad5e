/** Footage as ffmpeg sees it: what a file holds, and its raw frames through pipes. */
export {
  compositeEncodeArgs,
  decodeArgs,
  jpegFilters,
  matteClipArgs,
  matteEncodeArgs,
  REC709,
  REC709_NAMES,
  rgbFilters,
  UNNAMED,
  type PixelFormat,
} from "./arguments.ts";
export { FrameReader, FrameWriter, readPictures, removeQuietly } from "./pipes.ts";
export {
  measureDurationSeconds,
  probeFile,
  probeMedia,
  probeVideo,
  summarizeProbe,
  type FootageInfo,
  type ProbeStream,
  type ProbeSummary,
} from "./probe.ts";
