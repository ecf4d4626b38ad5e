import type { UIMessageChunk } from "ai";

/** Whoever reads the chunks parses a call's whole input again at each delta, so they get few. */
const JOIN_MS = 30;

type Delta = Extract<UIMessageChunk, { type: `${string}-delta` }>;

const isDelta = (chunk: UIMessageChunk): chunk is Delta =>
  chunk.type === "text-delta" || chunk.type === "reasoning-delta" || chunk.type === "tool-input-delta";

/** Passes a turn's chunks on: deltas of one part joined, only the first error, and nothing once it is closed. */
export class ChunkWriter {
  readonly #send: (chunk: UIMessageChunk) => void;
  /** By the part that they add to. Any other chunk sends them first. */
  readonly #deltas = new Map<string, Delta>();
  #timer: NodeJS.Timeout | undefined;
  #hasFailed = false;
  #isClosed = false;

  constructor(send: (chunk: UIMessageChunk) => void) {
    this.#send = send;
  }

  get hasFailed(): boolean {
    return this.#hasFailed;
  }

  write(chunk: UIMessageChunk): void {
    if (this.#isClosed || (chunk.type === "error" && this.#hasFailed)) return;
    if (isDelta(chunk)) return this.#hold(chunk);
    this.#hasFailed ||= chunk.type === "error";
    this.#flush();
    this.#send(chunk);
  }

  close(): void {
    this.#flush();
    this.#isClosed = true;
  }

  #hold(delta: Delta): void {
    const key = `${delta.type} ${"id" in delta ? delta.id : delta.toolCallId}`;
    const held = this.#deltas.get(key);
    if (!held) this.#deltas.set(key, { ...delta });
    else if ("delta" in held && "delta" in delta)
      Object.assign(held, delta, { delta: held.delta + delta.delta });
    else if ("inputTextDelta" in held && "inputTextDelta" in delta)
      held.inputTextDelta += delta.inputTextDelta;
    this.#timer ??= setTimeout(() => this.#flush(), JOIN_MS);
  }

  #flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const delta of this.#deltas.values()) this.#send(delta);
    this.#deltas.clear();
  }
}
