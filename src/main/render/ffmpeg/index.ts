/** The two ffmpeg programs, for every part of the app that works on sound or pictures. */
export { inputArgs } from "./input.ts";
export { assertFfmpeg, graphArgs, hasFilter } from "./installed.ts";
export { lastLines, wroteAll } from "./messages.ts";
export { ffmpegPath, ffprobePath, startProgram, takeProgramsFrom } from "./programs.ts";
export { hasAudioStream, isMedia, probeDurationSeconds, probeLengths, probeSound } from "./probe.ts";
export { run, runFfmpeg, STUCK } from "./run.ts";
export { delay, KEEP_TIMES, tempo } from "./sound-filters.ts";

/** H.264 that every player reads, at a quality that keeps edits clean. */
export const H264_ARGS: readonly string[] = ["-c:v", "libx264", "-pix_fmt", "yuv420p", "-crf", "18"];
export const AAC_ARGS: readonly string[] = ["-c:a", "aac", "-b:a", "192k"];

/** Seconds as ffmpeg reads them: it refuses the exponents that tiny numbers are written with. */
export const secondsArgument = (seconds: number): string => String(Math.abs(seconds) < 1e-6 ? 0 : seconds);
