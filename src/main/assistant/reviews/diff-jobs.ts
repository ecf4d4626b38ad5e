/** Runs diffs off the main thread, and caches their results. */
import { hash } from "node:crypto";
import { Worker } from "node:worker_threads";
import type { DiffJob, DiffResults, TextPair } from "./diff.ts";

export type DiffRunner = (job: DiffJob) => Promise<unknown>;

/** Starts its thread with the first job, and a new one after that has stopped. */
export function workerDiffRunner(module = new URL("diff-worker.ts", import.meta.url)): DiffRunner {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let worker: Worker | undefined;
  let lastId = 0;

  function start(): Worker {
    const started = new Worker(module);
    const fail = (error: unknown) => {
      if (worker !== started) return;
      worker = undefined;
      for (const job of waiting.values()) job.reject(error);
      waiting.clear();
    };
    started.on("error", fail);
    started.on("exit", (code) => fail(new Error(`The review worker stopped (exit code ${code}).`)));
    started.on("message", ({ id, result, error }: { id: number; result?: unknown; error?: string }) => {
      if (error === undefined) waiting.get(id)?.resolve(result);
      else waiting.get(id)?.reject(new Error(error));
      waiting.delete(id);
      if (waiting.size === 0) started.unref();
    });
    return started;
  }

  return (job) => {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(++lastId, answer);
    worker ??= start();
    worker.ref();
    worker.postMessage({ id: lastId, job });
    return answer.promise;
  };
}

/** The results of one type of job by version, pending ones too, the least recently used first. */
class ResultCache<Type extends "stats" | "hunks"> {
  readonly results = new Map<string, Promise<DiffResults[Type]>>();
  readonly #type: Type;
  readonly #capacity: number;

  constructor(type: Type, capacity: number) {
    this.#type = type;
    this.#capacity = capacity;
  }

  readonly get = (texts: TextPair, version = reviewVersion(texts)): Promise<DiffResults[Type]> => {
    const { results } = this;
    const result =
      results.get(version) ?? (runner({ ...texts, type: this.#type }) as Promise<DiffResults[Type]>);
    results.delete(version);
    results.set(version, result);
    if (results.size > this.#capacity) results.delete(results.keys().next().value!);
    return result.catch((error) => {
      if (results.get(version) === result) results.delete(version);
      throw error;
    });
  };
}

const stats = new ResultCache("stats", 128);
const hunks = new ResultCache("hunks", 8);
let runner = workerDiffRunner();

/** Replaces what runs the jobs, and empties the caches. */
export function setDiffRunner(next: DiffRunner = workerDiffRunner()): void {
  runner = next;
  stats.results.clear();
  hunks.results.clear();
}

/** Names one pair of texts. */
export const reviewVersion = ({ baseline, current }: TextPair): string =>
  hash("sha1", `${hash("sha1", baseline)}:${hash("sha1", current)}`);

export const reviewStats = stats.get;
export const reviewHunks = hunks.get;

export const applyHunk = (texts: TextPair, index: number, action: "keep" | "undo") =>
  runner({ ...texts, type: "apply", index, action }) as Promise<DiffResults["apply"]>;
