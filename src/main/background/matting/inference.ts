/** The process's side of the matting protocol: one hidden page runs one model, and pulls frames from here. */
import { randomUUID } from "node:crypto";
import { open } from "node:fs/promises";
import { Readable } from "node:stream";
import type { HiddenPage, HiddenPages } from "../../../platform/contract.ts";
import { errorText } from "../../../shared/base/errors.ts";
import { fieldsOf } from "../../../shared/base/objects.ts";
import {
  FRAME_HEADERS,
  MATTING_IO,
  type MattingConfig,
  type MattingProvider,
} from "../../../shared/matting-protocol.ts";
import { cancelled } from "../cancellation.ts";
import type { MattingModel } from "./models.ts";

/** How long the page may take for its start, and from there on for each request, while there are frames. */
export const FRAME_TIMEOUT_MS = 120_000;

/** A frame at the model's input size, three bytes a pixel; the plate has the same size and layout. */
export interface MattingFrame {
  image: Uint8Array;
  width: number;
  height: number;
  plate?: Uint8Array | null;
}

interface MattingWork extends MattingFrame {
  id: string;
  result: PromiseWithResolvers<Float32Array>;
}

/** The sessions that are starting or open, by their token. */
const sessions = new Map<string, MattingSession>();

/** Answers what a matting page asks for; undefined for any other path of the stage. */
export async function handleMattingIo(request: Request, pathname: string): Promise<Response | undefined> {
  const [first, token = "", action = "", id = ""] = pathname.replace(/^\/+/, "").split("/");
  if (first !== MATTING_IO) return undefined;
  return sessions.get(token)?.answer(request, action, id) ?? new Response("Not found", { status: 404 });
}

const noContent = () => new Response(null, { status: 204 });
const badRequest = () => new Response("Bad request", { status: 400 });
const BYTES = { "Content-Type": "application/octet-stream" };

export class MattingSession {
  readonly model: MattingModel;
  /** Null until the page is ready. */
  provider: MattingProvider | null = null;

  readonly #token = randomUUID();
  readonly #file: string;
  readonly #opened = Promise.withResolvers<void>();
  /** Fires when the session ends, with the error that every later frame gets. */
  readonly #life = new AbortController();
  readonly #page: Promise<HiddenPage | null>;
  readonly #queue: MattingWork[] = [];
  readonly #inFlight = new Map<string, MattingWork>();
  /** The page's request for the next frame, while there is none. */
  #waiter: ((response: Response) => void) | null = null;
  /** Runs while there are frames, anew from each request. A page that has failed may ask for no frame any more. */
  #timer: NodeJS.Timeout | undefined;

  /** Resolves once the page runs the model in `file`. The signal ends a start that nobody waits for any more. */
  static async open(model: MattingModel, file: string, pages: HiddenPages, signal?: AbortSignal) {
    if (signal?.aborted) throw cancelled();
    const session = new MattingSession(model, file, pages);
    const timer = session.#limitTime();
    const stop = () => void session.close();
    signal?.addEventListener("abort", stop);
    try {
      await session.#opened.promise;
      return session;
    } catch (error) {
      await session.close();
      throw error;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener("abort", stop);
    }
  }

  private constructor(model: MattingModel, file: string, pages: HiddenPages) {
    this.model = model;
    this.#file = file;
    sessions.set(this.#token, this);
    this.#page = this.#openPage(pages);
  }

  async #openPage(pages: HiddenPages): Promise<HiddenPage | null> {
    const inBrackets = (reason: string) => `(${reason.replace(/\.$/, "")}).`;
    try {
      const page = await pages.open({
        url: `qx-stage://app/matting.html?token=${this.#token}`,
        size: { width: 320, height: 240 },
        gpu: true,
        signal: this.#life.signal,
        onConsole: ({ level, text }) => level !== "log" && console.warn(`[matting] ${text}`),
      });
      page.onGone((reason) => this.#end(new Error(`The matting process stopped ${inBrackets(reason)}`)));
      return page;
    } catch (error) {
      this.#end(new Error(`The matting window didn't load ${inBrackets(errorText(error))}`));
      return null;
    }
  }

  /** True once the session has failed or was closed. It never opens again. */
  get closed(): boolean {
    return this.#life.signal.aborted;
  }

  /** Resolves with the person's opacity at each pixel, from 0 to 1. Frames are taken in the order of the calls. */
  infer(frame: MattingFrame): Promise<Float32Array> {
    if (this.closed) return Promise.reject(this.#life.signal.reason);
    const result = Promise.withResolvers<Float32Array>();
    this.#queue.push({ ...frame, id: randomUUID(), result });
    if (!this.#timer) this.#watch();
    this.#dispatch();
    return result.promise;
  }

  /** Fails what is waiting with "Cancelled". Resolves when the page has gone. */
  async close(): Promise<void> {
    this.#end(cancelled());
    await this.#disposePage();
  }

  /** Answers one request of the page. */
  async answer(request: Request, action: string, id: string): Promise<Response> {
    switch (`${request.method} ${action}`) {
      case "GET config":
        return Response.json({ modelId: this.model.id, ...this.model.config } satisfies MattingConfig);
      case "GET model": {
        // In pieces: copying it whole would hold the app up.
        const pieces = (await open(this.#file)).createReadStream({ highWaterMark: 1 << 20 });
        return new Response(Readable.toWeb(pieces) as ReadableStream, { headers: BYTES });
      }
      case "GET next":
        this.#waiter?.(noContent());
        return new Promise((resolve) => {
          this.#waiter = resolve;
          this.#dispatch();
          this.#watch();
        });
      case "POST ready": {
        const body = await request.json().catch(() => undefined);
        if (body === undefined) return badRequest();
        this.provider = fieldsOf(body).provider === "webgpu" ? "webgpu" : "wasm";
        this.#opened.resolve();
        return noContent();
      }
      case "POST result": {
        const matte = await request
          .arrayBuffer()
          .then((bytes) => new Float32Array(bytes))
          .catch(() => null);
        this.#settle(id, matte ?? new Error("The matting model's answer couldn't be read."));
        return matte ? noContent() : badRequest();
      }
      case "POST error":
        this.#settle(id, new Error(await messageOf(request, "The matting model failed on a frame.")));
        return noContent();
      case "POST fatal":
        this.#end(
          new Error(`The matting model couldn't start: ${await messageOf(request, "unknown error")}`),
        );
        return noContent();
      default:
        return badRequest();
    }
  }

  /** Gives the oldest frame to the waiting page. */
  #dispatch(): void {
    const waiter = this.#waiter;
    const work = waiter && this.#queue.shift();
    if (!work) return;
    this.#waiter = null;
    this.#inFlight.set(work.id, work);
    const parts = work.plate ? [work.image, work.plate] : [work.image];
    const headers = {
      ...BYTES,
      "Content-Length": String(work.image.length * parts.length),
      [FRAME_HEADERS.id]: work.id,
      [FRAME_HEADERS.width]: String(work.width),
      [FRAME_HEADERS.height]: String(work.height),
      [FRAME_HEADERS.plate]: work.plate ? "1" : "0",
    };
    // As a stream, because bytes given to a Response are copied.
    const body = new ReadableStream({
      start(controller) {
        for (const part of parts) controller.enqueue(part);
        controller.close();
      },
    });
    waiter(new Response(body, { headers }));
  }

  #settle(id: string, answer: Float32Array | Error): void {
    const work = this.#inFlight.get(id);
    if (!work) return;
    this.#inFlight.delete(id);
    this.#watch();
    if (answer instanceof Error) work.result.reject(answer);
    else if (answer.length === work.width * work.height) work.result.resolve(answer);
    else work.result.reject(new Error("The matting model returned a matte of the wrong size."));
  }

  #watch(): void {
    clearTimeout(this.#timer);
    this.#timer = this.#queue.length + this.#inFlight.size > 0 ? this.#limitTime() : undefined;
  }

  #limitTime(): NodeJS.Timeout {
    return setTimeout(() => this.#end(new Error("The matting model stopped responding.")), FRAME_TIMEOUT_MS);
  }

  #end(error: Error): void {
    if (this.closed) return;
    this.#life.abort(error);
    sessions.delete(this.#token);
    this.#opened.reject(error);
    clearTimeout(this.#timer);
    for (const { result } of [...this.#inFlight.values(), ...this.#queue.splice(0)]) result.reject(error);
    this.#inFlight.clear();
    this.#waiter?.(noContent());
    this.#waiter = null;
    void this.#disposePage();
  }

  async #disposePage(): Promise<void> {
    try {
      await (await this.#page)?.[Symbol.asyncDispose]();
    } catch (error) {
      console.error("[matting]", error);
    }
  }
}

async function messageOf(request: Request, fallback: string): Promise<string> {
  const { message } = fieldsOf(await request.json().catch(() => null));
  return typeof message === "string" && message ? message : fallback;
}
