export const cancelled = (): Error => new Error("Cancelled");

export function checkCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw cancelled();
}

/** Waits for work that can't be stopped, but no longer than until the signal fires. A late failure is dropped. */
export function untilCancelled<Result>(signal: AbortSignal, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(cancelled());
    if (signal.aborted) stop();
    signal.addEventListener("abort", stop, { once: true });
    void work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}
