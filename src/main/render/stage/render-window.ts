import { HiddenPageTimeout, type HiddenPage, type Size } from "../../../platform/contract.ts";
import type { LoadMessage, StageApi, StageError, VideoFrameMap } from "../../../shared/stage-protocol.ts";
import { desktop } from "../desktop.ts";

/** How long a frame may wait for its images, fonts and footage. */
export const FRAME_TIMEOUT_MS = 20_000;
/** The page tells by itself what a late frame waits for. One that can't even do that is given up after this. */
const HANG_MS = FRAME_TIMEOUT_MS + 3000;

const JPEG_QUALITY = 92;

type ApiCall = Exclude<keyof StageApi, "version">;

/** A script that calls the stage. Parsed as JSON text, the values arrive exactly, and large ones faster. */
function call<Name extends ApiCall>(name: Name, ...args: Parameters<StageApi[Name]>): string {
  const given = JSON.stringify(JSON.stringify(args));
  return `__STORYBOARD__.${name}(${args.length > 0 ? `...JSON.parse(${given})` : ""})`;
}

/** The stage page in render mode, in a window that nobody sees: it draws any frame of what it has loaded. */
export class RenderWindow implements AsyncDisposable {
  readonly #page: HiddenPage;
  /** Rejects when the page's process has ended, so that nobody waits for its answer. */
  readonly #gone: Promise<never>;

  private constructor(page: HiddenPage) {
    this.#page = page;
    this.#gone = new Promise((_, reject) => page.onGone((reason) => reject(new Error(reason))));
    this.#gone.catch(() => undefined);
  }

  static async create(
    size: Size,
    { transparent = false, signal }: { transparent?: boolean; signal?: AbortSignal } = {},
  ): Promise<RenderWindow> {
    const { width, height } = size;
    const url = "qx-stage://app/stage.html?mode=render";
    const page = await desktop().hiddenPages.open({
      url,
      size: { width, height },
      transparent,
      ...(signal && { signal }),
    });
    return new RenderWindow(page);
  }

  /** Runs a script in the page and answers its awaited result. */
  async exec<Result>(script: string): Promise<Result> {
    try {
      return await Promise.race([this.#page.run<Result>(script, { timeoutMs: HANG_MS }), this.#gone]);
    } catch (error) {
      if (!(error instanceof HiddenPageTimeout)) throw error;
      throw new Error(
        `A component stopped responding for ${HANG_MS / 1000} seconds. Look for an infinite loop or very heavy work.`,
      );
    }
  }

  resize({ width, height }: Size): Promise<void> {
    return this.#page.resize({ width, height });
  }

  /** The first picture is waited for: the next frame forgets what this one still waits for, such as a logo. */
  async load(message: LoadMessage): Promise<void> {
    await this.exec(`${call("load", message)}.then(() => ${call("waitForReady")}.catch(() => undefined))`);
  }

  async setVideoFrames(frames: VideoFrameMap): Promise<void> {
    await this.exec(call("setVideoFrames", frames));
  }

  /** Shows a frame, and resolves when it is complete. */
  async setFrame(frame: number): Promise<void> {
    await this.exec(`${call("setFrame", frame)}; ${call("waitForReady", FRAME_TIMEOUT_MS)}`);
  }

  /** The sounds and footage of what is drawn, and the frames at which more may begin. As the page says it. */
  collect(): Promise<{ audio: unknown; video: unknown; laterStarts: unknown }> {
    return this.exec(
      `({ audio: ${call("collectAudioClips")}, video: ${call("collectVideoClips")}, laterStarts: ${call("laterStarts")} })`,
    );
  }

  /** Every distinct problem so far. */
  errors(): Promise<StageError[]> {
    return this.exec(call("errors"));
  }

  /** The picture as it stands. */
  capture(format: "png" | "jpeg" = "jpeg"): Promise<Uint8Array> {
    const options = format === "jpeg" ? { quality: JPEG_QUALITY } : {};
    return Promise.race([this.#page.capture(format, options), this.#gone]);
  }

  close(): Promise<void> {
    return Promise.resolve(this.#page[Symbol.asyncDispose]());
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }
}
