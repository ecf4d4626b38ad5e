/** A matte is the person's opacity in one frame, a byte a pixel. They are made and cached in segments of frames. */
import fs from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { inputArgs } from "../../render/ffmpeg/index.ts";
import { matteDir, matteKey, removeAbandoned, SEGMENT_FRAMES, segmentPath, touch } from "../cache.ts";
import { untilCancelled } from "../cancellation.ts";
import { copy, lumaOf } from "../pixels/image-ops.ts";
import { MatteStabiliser } from "../pixels/matte-refine.ts";
import type { Plane } from "../pixels/plane.ts";
import type { WorkerPool } from "../pixels/pool.ts";
import { FrameReader, matteEncodeArgs, removeQuietly, type FootageInfo } from "../video-io/index.ts";
import type { Engine, Matter } from "./engine.ts";
import { CacheWriter, FootageReader, turnToStart } from "./frames.ts";
import {
  frameCounter,
  FramesInFlight,
  wholeFootage,
  type BackgroundJob,
  type Footage,
  type FrameRange,
} from "./job.ts";

/** Frames before a run that are matted only so that the stabiliser doesn't start cold. */
const WARMUP_FRAMES = 8;

export const MISSING_MATTES = "The matte is missing frames. Process the footage again.";

/** The segments that a range touches, ascending. */
function segmentsFor({ frames }: Pick<FootageInfo, "frames">, { start, count }: FrameRange): number[] {
  const first = Math.floor(start / SEGMENT_FRAMES);
  const last = Math.floor((Math.min(frames, start + count) - 1) / SEGMENT_FRAMES);
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

/** The frames of ascending segments, with neighbours joined into one run. */
export function runsOf({ frames }: Pick<FootageInfo, "frames">, segments: readonly number[]): FrameRange[] {
  const runs: FrameRange[] = [];
  for (const segment of segments) {
    const start = segment * SEGMENT_FRAMES;
    const count = Math.min(SEGMENT_FRAMES, frames - start);
    const last = runs.at(-1);
    if (last && last.start + last.count === start) last.count += count;
    else runs.push({ start, count });
  }
  return runs;
}

/** Makes the segments of a range that are missing, and returns the matte key. Progress runs from 0 to `share`. */
export async function ensureMatte(
  engine: Engine,
  job: BackgroundJob,
  range = wholeFootage(job.info),
  share = 1,
): Promise<string> {
  const { root, src, effect, info } = job;
  const key = matteKey(root, src, effect);
  removeAbandoned(matteDir(root, key));
  const wanted = segmentsFor(info, range);
  const missing = wanted.filter((index) => !touch(segmentPath(root, key, index)));
  if (missing.length === 0) return key;

  const runs = runsOf(info, missing);
  const framesOf = (ranges: FrameRange[]) => ranges.reduce((sum, { count }) => sum + count, 0);
  const [total, left] = [framesOf(runsOf(info, wanted)), framesOf(runs)];
  await engine.withModel(job, async (matter, pool) => {
    const onFrame = frameCounter("Finding you in each frame", left, (done, message) =>
      job.onProgress({ fraction: (share * (total - left + done)) / total, message, device: matter.device }),
    );
    for (const run of runs) await matteRun({ job, key, matter, pool, run, onFrame });
  });
  return key;
}

/** Writes the segments of one run. While the model has a frame, the workers refine the ones before it. */
async function matteRun({
  job,
  key,
  matter,
  pool,
  run,
  onFrame,
}: {
  job: BackgroundJob;
  key: string;
  matter: Matter;
  pool: WorkerPool;
  run: FrameRange;
  onFrame: () => void;
}): Promise<void> {
  const { width, height } = job.info;
  let warmUp = Math.min(run.start, WARMUP_FRAMES);
  const decoded = { start: run.start - warmUp, count: run.count + warmUp };
  using fullFrames = await FootageReader.open(job, decoded, job.info);
  using smallFrames = await FootageReader.open(job, decoded, matter.size);
  await using segments = new SegmentWriter(job, key, run.start / SEGMENT_FRAMES);
  const refining = new FramesInFlight(job.signal, (matte) => segments.write(matte).then(onFrame));
  const stabiliser = new MatteStabiliser(job.effect.stability);
  /** The stabiliser is one frame behind: this is the frame that its next matte belongs to. */
  let waiting: Uint8Array | null = null;

  const emit = async (steadied: Plane | null) => {
    if (!steadied || warmUp-- > 0) return;
    refining.add(pool.refine({ alpha: copy(steadied), frame: waiting!, width, height }));
    await refining.drain(pool.depth);
  };
  for (;;) {
    const small = await smallFrames.read();
    if (!small) break;
    // While the model works, the large frame comes through its pipe and the luma is taken.
    const [alpha, full, luma] = await Promise.all([
      matter.infer(small),
      fullFrames.read(),
      nextTurn().then(() => lumaOf(small, matter.size.width, matter.size.height)),
    ]);
    if (!full) break;
    await nextTurn(); // Taking in the model's answer was work enough for one turn.
    await emit(stabiliser.push(alpha, luma));
    waiting = full;
  }
  await emit(stabiliser.flush());
  await refining.drain(0);
  await segments.commit();
}

/** Spreads consecutive mattes over segment files. Each gets its name as soon as it is full. */
class SegmentWriter implements AsyncDisposable {
  readonly #footage: Footage;
  readonly #key: string;
  #index: number;
  #open: CacheWriter | null = null;

  constructor(footage: Footage, key: string, first: number) {
    this.#footage = footage;
    this.#key = key;
    this.#index = first;
  }

  async write(matte: Uint8Array): Promise<void> {
    const { root, info } = this.#footage;
    this.#open ??= await CacheWriter.open(
      this.#footage,
      segmentPath(root, this.#key, this.#index++),
      (output) => matteEncodeArgs({ ...info, output }),
    );
    await this.#open.write(matte);
    if (this.#open.frames === SEGMENT_FRAMES) await this.commit();
  }

  async commit(): Promise<void> {
    await this.#open?.commit();
    this.#open = null;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#open?.[Symbol.asyncDispose]();
  }
}

/** Reads cached mattes from a frame on. Where the segments end, it repeats the last matte. */
export class MatteReader implements Disposable {
  readonly #footage: Footage;
  readonly #key: string;
  #index: number;
  #skip: number;
  #reader: FrameReader | null = null;
  #last: Uint8Array | null = null;
  #isDisposed = false;

  constructor(footage: Footage, key: string, start: number) {
    this.#footage = footage;
    this.#key = key;
    this.#index = Math.floor(start / SEGMENT_FRAMES);
    this.#skip = start % SEGMENT_FRAMES;
  }

  /** Null when the first segment is missing. The reader keeps the bytes: whoever hands them on, copies them. */
  async read(): Promise<Uint8Array | null> {
    const { root, info } = this.#footage;
    for (;;) {
      if (!this.#reader) {
        const file = segmentPath(root, this.#key, this.#index);
        if (!fs.existsSync(file)) return this.#last;
        await turnToStart();
        if (this.#isDisposed) return null;
        // Every frame once, whatever its time: Matroska rounds times to milliseconds.
        const output = ["-fps_mode", "passthrough", "-f", "rawvideo", "-pix_fmt", "gray", "-"];
        this.#reader = new FrameReader([...inputArgs(file), ...output], info.width * info.height);
      }
      const matte = await this.#readSegment(this.#reader);
      if (!matte) {
        this.#reader = null;
        this.#index++;
      } else if (this.#skip-- <= 0) return (this.#last = matte);
    }
  }

  /** A segment that can't be read to its end is deleted, so that the next try mattes it again. */
  async #readSegment(reader: FrameReader): Promise<Uint8Array | null> {
    const { root, signal } = this.#footage;
    const matte = await untilCancelled(
      signal,
      reader.read().catch(() => undefined),
    );
    if (matte || (matte === null && !reader.cutOff && !reader.interrupted)) return matte;
    // Not when it was this side that ended the decoder.
    if (!this.#isDisposed) removeQuietly(segmentPath(root, this.#key, this.#index));
    throw new Error(MISSING_MATTES);
  }

  [Symbol.dispose](): void {
    this.#isDisposed = true;
    this.#reader?.kill();
  }
}
