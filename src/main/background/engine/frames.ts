/** Raw frames out of footage and pictures, and into cached files. Every wait here ends with its job's signal. */
import fs from "node:fs";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Images, Size } from "../../../platform/contract.ts";
import { temporaryFolder } from "../../../platform/temporary.ts";
import { clamp } from "../../../shared/base/numbers.ts";
import { SerialQueue } from "../../../shared/base/serial-queue.ts";
import { copyInSrgb } from "../../media/index.ts";
import { inputArgs } from "../../render/ffmpeg/index.ts";
import { resolveInside } from "../../workspace/index.ts";
import { prepareToWrite } from "../cache.ts";
import { checkCancelled, untilCancelled } from "../cancellation.ts";
import {
  decodeArgs,
  FrameReader,
  FrameWriter,
  removeQuietly,
  rgbFilters,
  type FootageInfo,
  type PixelFormat,
} from "../video-io/index.ts";
import type { Footage, FrameRange } from "./job.ts";

export const sourceFile = ({ root, src }: Pick<Footage, "root" | "src">): string => resolveInside(root, src);

export const frameAt = ({ fps, frames }: FootageInfo, seconds: number): number =>
  clamp(Math.round(seconds * fps), 0, frames - 1);

const starts = new SerialQueue();

/**
 * Resolves in a turn of the event loop that no other caller gets. Starting a program stalls the process for tens of
 * milliseconds, so the app answers between one start and the next.
 */
export const turnToStart = (): Promise<void> => starts.run(() => nextTurn());

/** A range of footage, frame by frame, scaled by ffmpeg. */
export class FootageReader implements Disposable {
  readonly #footage: Footage;
  readonly #reader: FrameReader;
  #left: number;

  static async open(footage: Footage, range: FrameRange, size: Size, pixFmt: PixelFormat = "rgb24") {
    await turnToStart();
    return new FootageReader(footage, range, size, pixFmt);
  }

  private constructor(footage: Footage, range: FrameRange, { width, height }: Size, pixFmt: PixelFormat) {
    checkCancelled(footage.signal);
    const { info } = footage;
    const filters = rgbFilters(info, width, height).replace("format=rgb24", `format=${pixFmt}`);
    const args = decodeArgs({ file: sourceFile(footage), info, ...range, filters, pixFmt });
    this.#footage = footage;
    this.#reader = new FrameReader(args, width * height * (pixFmt === "gray" ? 1 : 3));
    this.#left = range.count;
  }

  /** Null at the end. That may come early, such as where the sound is longer; a file that was cut off fails. */
  async read(): Promise<Uint8Array | null> {
    const { src, info, signal } = this.#footage;
    // Frames that wait would otherwise be worked off in one turn, in which the app answers nobody.
    await nextTurn();
    const frame = await untilCancelled(signal, this.#reader.read());
    if (frame) this.#left--;
    else if (this.#reader.interrupted)
      throw new Error(`FFmpeg was stopped while it read ${path.basename(src)}.`);
    else if (this.#left > info.fps / 2 && this.#reader.cutOff) {
      throw new Error(
        `${path.basename(src)} is incomplete: it ends in the middle. Import the whole file again.`,
      );
    }
    return frame;
  }

  [Symbol.dispose](): void {
    this.#reader.kill();
  }
}

/** One frame, by a decoder of its own; null when the footage doesn't have it. */
export async function readFrame(footage: Footage, index: number, size: Size, pixFmt?: "gray") {
  using reader = await FootageReader.open(footage, { start: index, count: 1 }, size, pixFmt);
  return await reader.read();
}

export async function requireFrame(footage: Footage, index: number, size: Size): Promise<Uint8Array> {
  const frame = await readFrame(footage, index, size);
  if (!frame) throw new Error("Couldn't read that frame of the footage.");
  return frame;
}

/**
 * A picture of the workspace, scaled until it covers the size and cut from the middle. With `pixelAspect` it is
 * squeezed like footage whose pixels have that shape, so that players show it undistorted.
 */
export async function decodeImage(
  images: Images,
  { root, signal }: Footage,
  picture: string,
  size: Size,
  pixelAspect = 1,
): Promise<Uint8Array> {
  const file = resolveInside(root, picture);
  await using work = temporaryFolder("picture");
  const read = (source: string) => coveringFrame(source, size, pixelAspect, signal);
  // Not every ffmpeg reads every picture that pages show, such as AVIF.
  const readConverted = async () => {
    const png = await untilCancelled(
      signal,
      images
        .decode(file)
        .then(images.png)
        .catch(() => null),
    );
    if (!png) return null;
    const converted = path.join(work.path, "picture.png");
    await fs.promises.writeFile(converted, png);
    return await read(converted);
  };
  const copy = await untilCancelled(signal, copyInSrgb(file, path.join(work.path, "picture.tif")));
  const frame = (await read(copy ?? file)) ?? (await readConverted());
  if (!frame) throw new Error(`Couldn't read the picture ${path.basename(picture)}.`);
  return frame;
}

async function coveringFrame(
  file: string,
  { width, height }: Size,
  pixelAspect: number,
  signal: AbortSignal,
) {
  const shown = `${Math.round(width * pixelAspect)}:${height}`;
  const filters = [
    `scale=${shown}:force_original_aspect_ratio=increase:flags=lanczos`,
    // Else colour that is stored at half the size would cut an odd side to an even one.
    `crop=${shown}:exact=1`,
    ...(pixelAspect === 1 ? [] : [`scale=${width}:${height}:flags=lanczos`]),
    "format=rgb24",
  ];
  const output = ["-frames:v", "1", "-vf", filters.join(","), "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  await turnToStart();
  const reader = new FrameReader([...inputArgs(file), ...output], width * height * 3);
  try {
    return await untilCancelled(
      signal,
      reader.read().catch(() => null),
    );
  } finally {
    reader.kill();
  }
}

/** So many bytes of fresh memory take a few milliseconds. */
const SLICE_BYTES = 1 << 19;

/** Returns a copy, by default one that a worker can take over. In slices, so that the app answers meanwhile. */
export async function copyBytes(
  bytes: Uint8Array,
  copy: Uint8Array = Buffer.allocUnsafeSlow(bytes.length),
): Promise<Uint8Array> {
  for (let from = 0; from < bytes.length; from += SLICE_BYTES) {
    copy.set(bytes.subarray(from, from + SLICE_BYTES), from);
    await nextTurn();
  }
  return copy;
}

/** Encodes frames into a file of the cache, which gets its name by `commit` alone. Disposing leaves nothing else. */
export class CacheWriter implements AsyncDisposable {
  frames = 0;
  readonly #file: string;
  readonly #temporary: string;
  readonly #signal: AbortSignal;
  readonly #writer: FrameWriter;

  static async open(footage: Footage, file: string, args: (output: string) => string[]) {
    await turnToStart();
    return new CacheWriter(footage, file, args);
  }

  private constructor({ root, signal }: Footage, file: string, args: (output: string) => string[]) {
    this.#file = file;
    this.#temporary = prepareToWrite(root, file);
    this.#signal = signal;
    this.#writer = new FrameWriter(args(this.#temporary));
  }

  async write(frame: Uint8Array): Promise<void> {
    await untilCancelled(this.#signal, this.#writer.write(frame));
    this.frames++;
  }

  async commit(): Promise<void> {
    if (this.frames === 0) throw new Error("Couldn't read that frame of the footage.");
    await untilCancelled(this.#signal, this.#writer.finish());
    fs.renameSync(this.#temporary, this.#file);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#writer.kill();
    removeQuietly(this.#temporary);
  }
}
