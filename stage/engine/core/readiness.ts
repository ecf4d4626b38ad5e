interface Waiter {
  resolve: () => void;
  reject: (reason: Error) => void;
}

let nextHandle = 1;
const pending = new Map<number, string>();
let cancelled: Error | null = null;
let waiters: Waiter[] = [];

/** Holds the current frame back until `continueRender` is called with the answered handle. */
export function delayRender(label = "delayRender"): number {
  const handle = nextHandle++;
  pending.set(handle, label);
  return handle;
}

/** Releases a handle of `delayRender`. */
export function continueRender(handle: number): void {
  pending.delete(handle);
  if (isRenderReady()) for (const waiter of takeWaiters()) waiter.resolve();
}

/** Gives the frame up: the export ends with this reason. */
export function cancelRender(reason: unknown): void {
  const error = reason instanceof Error ? reason : new Error(String(reason));
  cancelled = error;
  for (const waiter of takeWaiters()) waiter.reject(error);
}

/** True when nothing holds the frame back. */
export function isRenderReady(): boolean {
  return pending.size === 0 && !cancelled;
}

/** Resolves when nothing holds the frame back any more. */
export function waitForRenderReady({ timeoutMs = 15_000 }: { timeoutMs?: number } = {}): Promise<void> {
  if (cancelled) return Promise.reject(cancelled);
  if (pending.size === 0) return Promise.resolve();
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      waiters = waiters.filter((other) => other !== waiter);
      const labels = getPendingDelayLabels().join(", ") || "(none)";
      reject(new Error(`delayRender timed out after ${timeoutMs}ms. Pending: ${labels}`));
    }, timeoutMs);
    const waiter: Waiter = {
      resolve: () => (clearTimeout(timer), resolve()),
      reject: (reason) => (clearTimeout(timer), reject(reason)),
    };
    waiters.push(waiter);
  });
}

/** The labels of what holds the frame back, oldest first. */
export function getPendingDelayLabels(): string[] {
  return [...pending.values()];
}

/** Forgets all handles and a cancellation. Open waits aren't told: they end by their time-out. */
export function resetDelayRenderState(): void {
  pending.clear();
  cancelled = null;
  waiters = [];
}

function takeWaiters(): Waiter[] {
  const taken = waiters;
  waiters = [];
  return taken;
}
