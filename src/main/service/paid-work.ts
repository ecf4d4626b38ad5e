import { setImmediate as nextTurn } from "node:timers/promises";

/** What models are making. It is paid for from the start, so the app ends only when it is saved. */
const running = new Set<Promise<unknown>>();

/**
 * Has something made and saved, also when its workspace closes meanwhile. In a closed one nothing is begun: of many that
 * are wanted, only what is ordered by then is still made.
 */
export async function runPaid<Made>(
  workspace: { readonly closed: boolean },
  make: () => Promise<Made>,
): Promise<Made> {
  if (workspace.closed) throw new Error("The workspace has been closed.");
  const made = make();
  running.add(made);
  return made.finally(() => running.delete(made));
}

export const paidWorkRunning = (): boolean => running.size > 0;

/** Resolves when all of it is saved or has failed, also what begins meanwhile. */
export async function paidWorkSaved(): Promise<void> {
  while (running.size > 0) {
    await Promise.allSettled(running);
    await nextTurn(); // The next of several may begin now.
  }
}
