import { once } from "node:events";
import { Worker } from "node:worker_threads";

export interface Search {
  root: string;
  files: string[];
  pattern: RegExp;
  mostMatches: number;
}

export interface SearchMatch {
  path: string;
  /** From 1. */
  line: number;
  text: string;
}

export const SEARCH_TIMEOUT_MS = 10_000;

/** Returns the matching lines, or null when the time ran out. */
export async function searchFiles(search: Search, signal?: AbortSignal): Promise<SearchMatch[] | null> {
  const worker = new Worker(new URL("search-worker.ts", import.meta.url), { workerData: search });
  const late = Promise.withResolvers<null>();
  const timer = setTimeout(() => late.resolve(null), SEARCH_TIMEOUT_MS);
  try {
    return await Promise.race([
      once(worker, "message", { signal }).then(([matches]) => matches),
      late.promise,
    ]);
  } finally {
    clearTimeout(timer);
    void worker.terminate();
  }
}
