/** How many frames each window may be ahead of the encoder: what has been drawn waits in memory. */
const AHEAD_PER_WINDOW = 8;

/**
 * Draws the frames 0 to `total` − 1 with several windows at once, and writes them in order, one at a time. The first
 * failure or a cancellation ends it without waiting for anybody.
 */
export async function renderFrames<Window>({
  windows,
  total,
  draw,
  write,
  signal,
}: {
  windows: readonly Window[];
  total: number;
  draw: (window: Window, frame: number) => Promise<Uint8Array>;
  write: (picture: Uint8Array, frame: number) => Promise<void>;
  signal: AbortSignal;
}): Promise<void> {
  const drawn = new Map<number, Uint8Array>();
  const ended = Promise.withResolvers<void>();
  let isOver = false;
  let claimed = 0;
  let written = 0;
  let isWriting = false;
  let progress = Promise.withResolvers<void>();

  const finish = (failure?: { error: unknown }) => {
    isOver = true;
    progress.resolve();
    if (failure) ended.reject(failure.error);
    else ended.resolve();
  };

  async function writeReady() {
    if (isWriting) return;
    isWriting = true;
    for (let picture; !isOver && (picture = drawn.get(written));) {
      await write(picture, written);
      drawn.delete(written);
      written++;
      progress.resolve();
      progress = Promise.withResolvers();
    }
    isWriting = false;
    if (written === total) finish();
  }

  async function drawNext(window: Window) {
    while (!isOver && claimed < total) {
      const frame = claimed++;
      while (!isOver && frame - written > windows.length * AHEAD_PER_WINDOW) await progress.promise;
      if (isOver) return;
      drawn.set(frame, await draw(window, frame));
      writeReady().catch((error) => finish({ error }));
    }
  }

  const cancel = () => finish({ error: signal.reason });
  signal.addEventListener("abort", cancel, { once: true });
  if (signal.aborted) cancel();
  for (const window of windows) drawNext(window).catch((error) => finish({ error }));
  try {
    await ended.promise;
  } finally {
    signal.removeEventListener("abort", cancel);
  }
}
