import type { HiddenPage, Size } from "../../../platform/contract.ts";
import type { VideoManifest } from "../../../shared/schema/browser.ts";
import type {
  CanvasPicture,
  LoadMessage,
  RenderAudioClip,
  RenderVideoClip,
  StageApi,
  StageError,
  VideoFrameMap,
} from "../../../shared/stage-protocol.ts";
import { desktop } from "../desktop.ts";
import { readFootage, readSounds, readStarts } from "./media-records.ts";

/** How long a frame may wait for its images, fonts and footage. */
export const FRAME_TIMEOUT_MS = 20_000;
/** The page tells by itself what a late frame waits for. One that can't even do that is given up after this. */
const HANG_MS = FRAME_TIMEOUT_MS + 3000;

const JPEG_QUALITY = 92;

/**
 * How a picture gets out of its page: by a screenshot, which is always right; or drawn on a canvas in strips of so
 * many rows, which takes half the work.
 */
export type CaptureWay = "screenshot" | { rows: number };

/** The picture holds what only a screenshot is sure to show. */
export class UnfitForCanvas extends Error {
  override name = "UnfitForCanvas";
}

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
  #manifest: VideoManifest | undefined;
  #way: CaptureWay = "screenshot";
  /** What the canvas handed out last. */
  #last: Uint8Array | undefined;

  private constructor(page: HiddenPage) {
    this.#page = page;
    this.#gone = new Promise((_, reject) => page.onGone((reason) => reject(new Error(reason))));
    this.#gone.catch(() => undefined);
  }

  static async create(
    { width, height }: Size,
    { transparent = false, signal }: { transparent?: boolean; signal?: AbortSignal } = {},
  ): Promise<RenderWindow> {
    const url = "qx-stage://app/stage.html?mode=render";
    const options = { url, size: { width, height }, transparent, ...(signal && { signal }) };
    return new RenderWindow(await desktop().hiddenPages.open(options));
  }

  /** Runs a script in the page and answers its awaited result. */
  exec<Result>(script: string): Promise<Result> {
    return this.#answered(this.#page.run<Result>(script));
  }

  resize({ width, height }: Size): Promise<void> {
    return this.#answered(this.#page.resize({ width, height }));
  }

  /** What the page answers, unless its process ends or it hangs: a component can do that at any time. */
  async #answered<Result>(answer: Promise<Result>): Promise<Result> {
    const hung = Promise.withResolvers<never>();
    const error = `A component stopped responding for ${HANG_MS / 1000} seconds. Look for an infinite loop or very heavy work.`;
    const timer = setTimeout(() => hung.reject(new Error(error)), HANG_MS);
    try {
      return await Promise.race([answer, this.#gone, hung.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  async load(message: LoadMessage): Promise<void> {
    this.#manifest = message.manifest;
    await this.exec(call("load", message));
  }

  async setVideoFrames(frames: VideoFrameMap): Promise<void> {
    await this.exec(call("setVideoFrames", frames));
  }

  /** Shows a frame, and resolves when it is complete. */
  async setFrame(frame: number): Promise<void> {
    await this.exec(`${call("setFrame", frame)}; ${call("waitForReady", FRAME_TIMEOUT_MS)}`);
  }

  /** Like `setFrame`, in half the time: only a capture that follows puts the frame on the screen. */
  async drawFrame(frame: number): Promise<void> {
    await this.exec(`${call("setFrame", frame)}; ${call("waitForAssets", FRAME_TIMEOUT_MS)}`);
  }

  /** The sounds and footage of what is drawn, and the frames at which more of them may begin. */
  async collect(): Promise<{ audio: RenderAudioClip[]; video: RenderVideoClip[]; laterStarts: number[] }> {
    const drawn = await this.exec<{ audio: unknown; video: unknown; laterStarts: unknown }>(
      `({ audio: ${call("collectAudioClips")}, video: ${call("collectVideoClips")}, laterStarts: ${call("laterStarts")} })`,
    );
    return {
      audio: readSounds(drawn.audio, this.#manifest),
      video: readFootage(drawn.video, this.#manifest),
      laterStarts: readStarts(drawn.laterStarts),
    };
  }

  /** Every distinct problem so far. */
  errors(): Promise<StageError[]> {
    return this.exec(call("errors"));
  }

  /** What is shown, by a screenshot; with a `scale` below 1 as a smaller picture. */
  capture(format: "png" | "jpeg", options: { scale?: number } = {}): Promise<Uint8Array> {
    const quality = format === "jpeg" ? { quality: JPEG_QUALITY } : {};
    return this.#answered(this.#page.capture(format, { ...quality, ...options }));
  }

  /** How `picture` works from now on. False when the page can't do it that way. */
  async captureBy(way: CaptureWay): Promise<boolean> {
    this.#way = way;
    const inCanvas = way !== "screenshot";
    // Out of the canvas first: the next picture is then drawn in any case.
    return this.exec(`${call("standInCanvas", false)}; ${call("standInCanvas", inCanvas)} || ${!inCanvas}`);
  }

  /** A frame as a JPEG. Frames that look alike can be the same bytes. */
  async picture(frame: number): Promise<Uint8Array> {
    if (this.#way === "screenshot") {
      await this.drawFrame(frame);
      return this.capture("jpeg");
    }
    const options = { quality: JPEG_QUALITY / 100, timeoutMs: FRAME_TIMEOUT_MS, ...this.#way };
    const picture = await this.exec<CanvasPicture>(call("picture", frame, options));
    if (picture.state === "unfit") throw new UnfitForCanvas();
    if (picture.state === "new") this.#last = Buffer.from(picture.jpeg, "base64");
    return this.#last!;
  }

  close(): Promise<void> {
    return Promise.resolve(this.#page[Symbol.asyncDispose]());
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close();
  }
}
