import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { mkdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { evenSize, FrameWriter } from "../../background/footage/index.ts";
import { AAC_ARGS, H264_ARGS, STUCK } from "../ffmpeg/index.ts";
import { mixGraph, type EncoderAudioClip } from "../sound/mix.ts";

export interface Encoding {
  width: number;
  height: number;
  fps: number;
  durationInFrames: number;
  audio: readonly EncoderAudioClip[];
  outputPath: string;
}

/** An encoder that neither takes frames nor writes for so long will never go on. */
const STUCK_MS = 60_000;

/** Longer filter graphs go through a file: systems limit the length of an argument. */
const LONGEST_ARGUMENT = 8000;

/** ffmpeg's arguments behind the input of frames. A graph that is too long for one is to be read from `graphFile`. */
export function buildEncodeArgs(
  { width, height, fps, durationInFrames, audio, outputPath }: Encoding,
  graphFile: string,
): { args: string[]; graph?: string } {
  const crop = evenSize(width, height);
  const video = [
    ...(crop.length > 0 ? ["-vf", crop.join(",")] : []),
    ...H264_ARGS,
    ...["-movflags", "+faststart"],
  ];
  const end = ["-t", String(durationInFrames / fps)];
  if (audio.length === 0) return { args: [...video, ...end, "-an", outputPath] };

  const { graph, output } = mixGraph({ audio, fps, durationInFrames });
  const isLong = graph.length > LONGEST_ARGUMENT;
  const args = [
    ...audio.flatMap(({ file }) => ["-i", file]),
    ...(isLong ? ["-filter_complex_script", graphFile] : ["-filter_complex", graph]),
    ...["-map", "0:v", "-map", output, ...video, ...AAC_ARGS, ...end, outputPath],
  ];
  return { args, ...(isLong && { graph }) };
}

/**
 * Encodes JPEG frames and the mixed sounds. The file grows under a name of its own beside the output, and takes the
 * output's name only when it is complete: whatever was there before stays whole until then.
 */
export class Encoder implements AsyncDisposable {
  readonly #frames: FrameWriter;
  readonly #growing: string;
  readonly #output: string;
  readonly #stuckMs: number;

  private constructor(frames: FrameWriter, growing: string, output: string, stuckMs: number) {
    this.#frames = frames;
    this.#stuckMs = stuckMs;
    this.#growing = growing;
    this.#output = output;
  }

  /** `folder` is for files that the encoder reads while it runs. */
  static async start(encoding: Encoding, folder: string, stuckMs = STUCK_MS): Promise<Encoder> {
    const { fps, outputPath } = encoding;
    await mkdir(dirname(outputPath), { recursive: true });
    const growing = join(dirname(outputPath), `.export-${randomUUID()}.mp4`);
    const graphFile = join(folder, "sounds.txt");
    const { args, graph } = buildEncodeArgs({ ...encoding, outputPath: growing }, graphFile);
    if (graph !== undefined) await writeFile(graphFile, graph);
    const input = ["-f", "image2pipe", "-framerate", String(fps), "-c:v", "mjpeg", "-i", "-"];
    return new Encoder(new FrameWriter([...input, ...args]), growing, outputPath, stuckMs);
  }

  /** Resolves when the encoder has taken the frame. */
  write(jpeg: Uint8Array): Promise<void> {
    return this.#unlessStuck(this.#frames.write(jpeg));
  }

  async finish(signal?: AbortSignal): Promise<void> {
    const { code, said } = await this.#unlessStuck(this.#frames.end());
    if (code !== 0) throw new Error(`FFmpeg failed:\n${said || `exit code ${code}`}`);
    // In one step with the question, so that a cancelled export never takes the place of an earlier one.
    signal?.throwIfAborted();
    renameSync(this.#growing, this.#output);
  }

  /** Waits for as long as the file still grows or changes. */
  async #unlessStuck<Result>(work: Promise<Result>): Promise<Result> {
    const settled = work.then(
      () => true,
      () => true,
    );
    const lastChange = () =>
      stat(this.#growing).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
    for (let before = NaN; ;) {
      const over = new AbortController();
      const pause = wait(this.#stuckMs, false, { signal: over.signal }).catch(() => false);
      const isSettled = await Promise.race([settled, pause]);
      over.abort();
      if (isSettled) return work;
      const now = await lastChange();
      if (now === before) throw new Error(STUCK);
      before = now;
    }
  }

  /** Ends it at once, and leaves nothing of an unfinished file. */
  async [Symbol.asyncDispose](): Promise<void> {
    await this.#frames.kill();
    await rm(this.#growing, { force: true });
  }
}
