/** Footage as ffmpeg sees it: what a file holds, and its raw frames through pipes. */
export {
  compositeEncodeArgs,
  decodeArgs,
  evenSize,
  matteClipArgs,
  matteEncodeArgs,
  REC709_OUTPUT,
  rgbFilters,
} from "./arguments.ts";
export { FrameReader, FrameWriter, removeQuietly } from "./pipes.ts";
export {
  ffmpegFilters,
  ffprobeJson,
  measureDurationSeconds,
  probeMedia,
  probeVideo,
  summarizeProbe,
  type FootageInfo,
  type ProbeStream,
  type ProbeSummary,
} from "./probe.ts";
