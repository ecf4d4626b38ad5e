import type { Refusal } from "./tool.ts";

/** How long the claims of one step are remembered: its calls all start before any timer fires. */
const STEP_MS = 0;

/** Lets one call at a time write a path, and only one call of a step. It refuses, and never waits. */
export interface FileWriteGate {
  /** Claims all of the paths, or none of them and returns the refusal. */
  claim(paths: readonly string[]): string | undefined;
  release(paths: readonly string[]): void;
}

export function createFileWriteGate(): FileWriteGate {
  const inFlight = new Set<string>();
  const inBatch = new Set<string>();
  return {
    claim(given) {
      const paths = given.filter(Boolean);
      const taken = paths.find((path) => inFlight.has(path) || inBatch.has(path));
      if (taken) return sameFileWriteError(taken);
      if (inBatch.size === 0 && paths.length > 0) setTimeout(() => inBatch.clear(), STEP_MS).unref();
      for (const path of paths) {
        inFlight.add(path);
        inBatch.add(path);
      }
      return undefined;
    },
    release: (paths) => paths.forEach((path) => inFlight.delete(path)),
  };
}

const sameFileWriteError = (path: string): string =>
  `A write to ${path} is already running, or already happened, in this step. Change each file with one tool call at a time. ` +
  "Wait for that call to finish, re-read the file, then make the next change. Different files can be written in the same step.";

export async function exclusiveFileWrite<Result>(
  gate: FileWriteGate,
  paths: readonly string[],
  run: () => Result | Promise<Result>,
): Promise<Result | Refusal> {
  const error = gate.claim(paths);
  if (error) return { error };
  try {
    return await run();
  } finally {
    gate.release(paths);
  }
}
