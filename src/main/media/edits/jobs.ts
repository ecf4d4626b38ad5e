/** The edits and analyses that are running, so that quitting can end them and wait for their clean-up. */
import type { LifecycleHooks } from "../../shell/lifecycle.ts";

const running = new Map<AbortController, Promise<unknown>>();

/** Runs a job with a signal that fires when the caller's does, and when the app quits. */
export function runJob<Result>(
  signal: AbortSignal | undefined,
  job: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const quitting = new AbortController();
  const result = job(AbortSignal.any([quitting.signal, ...(signal ? [signal] : [])])).finally(() =>
    running.delete(quitting),
  );
  running.set(quitting, result);
  return result;
}

export const mediaHooks = {
  name: "media",
  async quit() {
    for (const quitting of running.keys()) quitting.abort();
    await Promise.allSettled(running.values());
  },
} satisfies LifecycleHooks;
