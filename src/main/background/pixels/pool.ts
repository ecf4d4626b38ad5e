import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { errorText } from "../../../shared/base/errors.ts";
import { clamp } from "../../../shared/base/numbers.ts";
import { cancelled } from "../cancellation.ts";
import type { PoolReply, PoolRequest, PoolTasks, PreparedPicture } from "./worker.ts";

type Input<Type extends keyof PoolTasks> = Parameters<PoolTasks[Type]>[0];

/** Two processors are left to the decoders, the encoder and the model. */
export const poolSize = (processors: number): number => clamp(processors - 2, 1, 8);

const startWorker = (): Worker => new Worker(new URL("worker.ts", import.meta.url));

/**
 * The threads that do the pixel work. A request is posted at once to the least busy one, so holding back is up to the
 * callers. A thread starts with its first request, and so does the one that takes a dead thread's place.
 */
export class WorkerPool {
  readonly #slots: { worker: Worker | null; busy: number }[];
  readonly #createWorker: () => Worker;
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #backgrounds = new Map<string, PreparedPicture>();
  #nextId = 1;
  #closed = false;

  constructor(size = poolSize(availableParallelism()), createWorker = startWorker) {
    this.#slots = Array.from({ length: size }, () => ({ worker: null, busy: 0 }));
    this.#createWorker = createWorker;
  }

  get size(): number {
    return this.#slots.length;
  }

  /** How many requests a caller keeps in flight so that every worker stays busy. */
  get depth(): number {
    return 2 * this.size;
  }

  /** Takes over the buffers of `alpha` and `frame`. */
  refine(input: Input<"refine">): Promise<Uint8Array> {
    return this.run("refine", input, [input.alpha.data, input.frame]);
  }

  /** Takes over the buffers of `frame` and `matte`. */
  composite(input: Input<"composite">): Promise<Uint8Array> {
    return this.run("composite", input, [input.frame, input.matte]);
  }

  /** Runs a task on a worker. The arrays in `transfer` move there without a copy, and are empty afterwards. */
  async run<Type extends keyof PoolTasks>(
    type: Type,
    input: Input<Type>,
    transfer: readonly ArrayBufferView[] = [],
  ): Promise<ReturnType<PoolTasks[Type]>> {
    if (this.#closed) throw cancelled();
    const slot = this.#slots.reduce((least, other) => (other.busy < least.busy ? other : least));
    const id = this.#nextId++;
    (slot.worker ?? this.#start(slot)).postMessage(
      { type, id, input } satisfies PoolRequest,
      transfer.map(({ buffer }) => buffer as ArrayBuffer),
    );
    slot.busy++;
    const job = Promise.withResolvers<unknown>();
    this.#pending.set(id, job);
    return job.promise as Promise<ReturnType<PoolTasks[Type]>>;
  }

  hasBackground(key: string): boolean {
    return this.#backgrounds.has(key);
  }

  /** Registers a picture from the "prepare" task, whose memory all workers share, for every later composite. */
  setBackground(key: string, picture: PreparedPicture): void {
    this.#backgrounds.set(key, picture);
    this.#postToAll({ type: "background", key, picture });
  }

  forgetBackground(key: string): void {
    this.#backgrounds.delete(key);
    this.#postToAll({ type: "forget", key });
  }

  /** Fails what is waiting with "Cancelled". Resolves when the threads have ended. */
  async close(): Promise<void> {
    this.#closed = true;
    this.#failAll(cancelled());
    await Promise.all(this.#slots.map(({ worker }) => worker?.terminate()));
  }

  #start(slot: { worker: Worker | null; busy: number }): Worker {
    const worker = (slot.worker = this.#createWorker());
    const stopped = (reason: string) => {
      if (slot.worker !== worker) return;
      Object.assign(slot, { worker: null, busy: 0 });
      this.#failAll(new Error(`A compositing thread stopped (${reason}).`));
    };
    worker.on("error", (error) => stopped(errorText(error)));
    worker.on("exit", (code) => stopped(`exit code ${code}`));
    worker.on("message", (reply: PoolReply) => {
      slot.busy = Math.max(0, slot.busy - 1);
      this.#settle(reply);
    });
    for (const [key, picture] of this.#backgrounds) {
      worker.postMessage({ type: "background", key, picture } satisfies PoolRequest);
    }
    return worker;
  }

  #postToAll(request: PoolRequest): void {
    for (const { worker } of this.#slots) worker?.postMessage(request);
  }

  #settle(reply: PoolReply): void {
    const job = this.#pending.get(reply.id);
    this.#pending.delete(reply.id);
    if ("error" in reply) job?.reject(new Error(reply.error));
    else job?.resolve(reply.data);
  }

  #failAll(error: Error): void {
    for (const job of this.#pending.values()) job.reject(error);
    this.#pending.clear();
  }
}
