import { rmSync } from "node:fs";
import type { ChildProcess } from "../../../platform/contract.ts";
import { ffmpegPath, lastLines, wroteAll, startProgram } from "../../render/ffmpeg/index.ts";

const TAIL_CHARACTERS = 4000;
/** The exit code of an ffmpeg that has ended in good order after a signal. */
const INTERRUPTED = 255;
/** A reader lets the app answer after so many bytes: filling fresh memory is slow. */
const BYTES_PER_TURN = 1 << 19;

/** An ffmpeg at work: its last words, and its exit code once it has ended. */
class Worker {
  readonly child: ChildProcess;
  said = "";
  startError: Error | undefined;
  /** −1 when it could not start, 1 when a signal ended it. */
  readonly exit: Promise<number>;

  constructor(args: readonly string[], stdio: ("ignore" | "pipe")[]) {
    this.child = startProgram(ffmpegPath(), ["-hide_banner", "-loglevel", "error", ...args], { stdio });
    this.child
      .stderr!.setEncoding("utf8")
      .on("data", (text: string) => (this.said = (this.said + text).slice(-TAIL_CHARACTERS)));
    this.exit = new Promise((resolve) => {
      this.child.once("error", (error) => {
        this.startError = error;
        resolve(-1);
      });
      this.child.once("close", (code) => resolve(code ?? 1));
    });
  }

  kill(): void {
    this.child.kill("SIGKILL");
  }
}

/**
 * Pulls raw frames of a fixed size out of an ffmpeg, one `read` at a time. The decoder rests while two frames
 * wait, so long footage takes no more memory than short.
 */
export class FrameReader {
  readonly #worker: Worker;
  readonly #frameBytes: number;
  readonly #frames: Buffer[] = [];
  /** The frame that is arriving. It is filled chunk by chunk: copying a large one at once holds the app up. */
  #arriving: Buffer | null = null;
  #filled = 0;
  #sincePause = 0;
  #ended = false;
  #wake: () => void = () => undefined;

  constructor(args: readonly string[], frameBytes: number) {
    this.#frameBytes = frameBytes;
    this.#worker = new Worker(["-nostdin", ...args], ["ignore", "pipe", "pipe"]);
    const end = () => {
      this.#ended = true;
      this.#wake();
    };
    this.#output.on("data", (chunk: Buffer) => this.#receive(chunk));
    this.#output.once("end", end).once("error", end);
    this.#worker.child.once("error", end);
  }

  get #output() {
    return this.#worker.child.stdout!;
  }

  #receive(chunk: Buffer): void {
    if ((this.#sincePause += chunk.length) >= BYTES_PER_TURN) {
      this.#sincePause = 0;
      this.#output.pause();
      setImmediate(() => this.#resume());
    }
    for (let taken = 0; taken < chunk.length;) {
      this.#arriving ??= Buffer.allocUnsafeSlow(this.#frameBytes);
      const copied = chunk.copy(this.#arriving, this.#filled, taken);
      taken += copied;
      this.#filled += copied;
      if (this.#filled < this.#frameBytes) return;
      if (this.#frames.push(this.#arriving) >= 2) this.#output.pause();
      this.#arriving = null;
      this.#filled = 0;
      this.#wake();
    }
  }

  #resume(): void {
    if (this.#frames.length < 2) this.#output.resume();
  }

  /** Whether something else asked the decoder to end, as at a system shutdown. It doesn't fail for that. */
  get interrupted(): boolean {
    return this.#worker.child.exitCode === INTERRUPTED;
  }

  /** Whether the decoder has met the end of its file where more was announced. It doesn't fail for that. */
  get cutOff(): boolean {
    return /partial file|ended prematurely/.test(this.#worker.said);
  }

  /** The next frame, in a buffer that belongs to the caller; null at the end. */
  async read(): Promise<Buffer | null> {
    while (this.#frames.length === 0) {
      if (this.#ended) return this.#end();
      await new Promise<void>((resolve) => (this.#wake = resolve));
    }
    const frame = this.#frames.shift()!;
    this.#resume();
    return frame;
  }

  async #end(): Promise<null> {
    const { exit, startError } = this.#worker;
    const code = await exit;
    if (code === 0 || code === INTERRUPTED) return null;
    const reason = lastLines(this.#worker.said, 2) || startError?.message || `exit code ${code}`;
    throw new Error(`FFmpeg couldn't decode the footage: ${reason}`);
  }

  kill(): void {
    this.#ended = true;
    this.#worker.kill();
    // A child isn't closed before its output has been read, and nobody reads a paused one.
    this.#output.destroy();
    this.#wake();
  }
}

/** Pushes raw frames into an ffmpeg. */
export class FrameWriter {
  readonly #worker: Worker;
  #failure: Error | undefined;

  constructor(args: readonly string[]) {
    this.#worker = new Worker(["-y", ...args], ["pipe", "ignore", "pipe"]);
    const fail = (error: Error) => void (this.#failure ??= error);
    this.#worker.child.once("error", fail);
    this.#worker.child.stdin!.on("error", fail);
  }

  /** Resolves when the encoder has taken the frame, or has room for more. */
  async write(frame: Uint8Array): Promise<void> {
    if (this.#failure) throw await this.#explained(this.#failure);
    const input = this.#worker.child.stdin!;
    await new Promise<void>((resolve, reject) => {
      const taken = input.write(frame, (error) => (error ? reject(error) : resolve()));
      if (taken) resolve();
    }).catch(async (error: Error) => {
      throw await this.#explained(error);
    });
  }

  /** The encoder's own words say more than a broken pipe, once it has ended. */
  async #explained(failure: Error): Promise<Error> {
    await this.#worker.exit;
    return new Error(`FFmpeg failed: ${lastLines(this.#worker.said, 3) || failure.message}`);
  }

  /** Resolves when the output is complete. */
  async finish(): Promise<void> {
    const failure = await this.end();
    if (failure) throw new Error(`FFmpeg failed: ${lastLines(failure, 3)}`);
  }

  /** Says that no frame follows, and returns why the output is incomplete; null when it is complete. */
  async end(): Promise<string | null> {
    this.#worker.child.stdin!.end();
    const code = await this.#worker.exit;
    const said = this.#worker.said.trim();
    if (wroteAll(code, said)) return null;
    return said || `exit code ${code}`;
  }

  /** Resolves when the encoder has ended and lets its files go. */
  async kill(): Promise<void> {
    this.#worker.kill();
    await this.#worker.exit;
  }
}

export function removeQuietly(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {
    // Nothing depends on it.
  }
}
