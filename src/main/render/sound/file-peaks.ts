import { once } from "node:events";
import { downsamplePeaks, type FilePeaks } from "../../../shared/media/file-peaks.ts";
import { ffmpegPath, inputArgs, KEEP_TIMES, startProgram } from "../ffmpeg/index.ts";

/** Peaks kept of a file, however long it is. */
const PEAK_COUNT = 2048;
/** A file whose loudest peak is below this counts as silent. */
const SILENCE = 0.02;

const SAMPLE_RATE = 16_000;
/** The loudest sample of each millisecond is kept while a file is read: a few megabytes an hour. */
const STEPS_PER_SECOND = 1000;
const STEP_BYTES = (2 * SAMPLE_RATE) / STEPS_PER_SECOND;

/** A timeline can ask for dozens of files together, and the editor is to stay quick. */
const MOST_AT_ONCE = 3;
const waiting: (() => Promise<void>)[] = [];
let readers = 0;

/** The peaks of a sound or video file; null for one that is silent or can't be read. */
export function filePeaks(file: string): Promise<FilePeaks | null> {
  const { promise, resolve, reject } = Promise.withResolvers<FilePeaks | null>();
  waiting.push(() => readPeaks(file).then(resolve, reject));
  if (readers < MOST_AT_ONCE) void readWaiting();
  return promise;
}

async function readWaiting(): Promise<void> {
  readers++;
  for (let next = waiting.shift(); next; next = waiting.shift()) await next();
  readers--;
}

async function readPeaks(file: string): Promise<FilePeaks | null> {
  const samples = ["-vn", "-af", KEEP_TIMES, "-ac", "1", "-ar", String(SAMPLE_RATE), "-f", "s16le", "pipe:1"];
  const args = ["-v", "error", ...inputArgs(file), ...samples];
  const program = startProgram(ffmpegPath(), args, { stdio: ["ignore", "pipe", "ignore"] });
  const levels: number[] = [];
  let rest = Buffer.alloc(0);
  program.stdout!.on("data", (chunk: Buffer) => {
    const bytes = Buffer.concat([rest, chunk]);
    let step = 0;
    for (; step + STEP_BYTES <= bytes.length; step += STEP_BYTES) {
      let loudest = 0;
      for (let at = step; at < step + STEP_BYTES; at += 2) {
        loudest = Math.max(loudest, Math.abs(bytes.readInt16LE(at)));
      }
      levels.push(loudest / 0x8000);
    }
    rest = bytes.subarray(step);
  });
  await once(program, "close");
  const peaks = downsamplePeaks(levels, PEAK_COUNT);
  if (Math.max(0, ...peaks) < SILENCE) return null;
  return { peaks, durationSeconds: levels.length / STEPS_PER_SECOND };
}
