import type { ResolvedBackground } from "../../../shared/background.ts";
import { untilCancelled } from "../cancellation.ts";
import type { FootageInfo } from "../video-io/index.ts";

/** A piece of footage that is being read. */
export interface Footage {
  /** The workspace's folder. */
  root: string;
  /** Path in the workspace. */
  src: string;
  info: FootageInfo;
  signal: AbortSignal;
}

export interface JobProgress {
  /** From 0 to 1. */
  fraction: number;
  message: string;
  /** Only while frames are matted. */
  device?: "gpu" | "cpu";
}

export interface BackgroundJob extends Footage {
  effect: ResolvedBackground;
  onProgress(progress: JobProgress): void;
}

export interface FrameRange {
  start: number;
  count: number;
}

export const wholeFootage = ({ frames }: FootageInfo): FrameRange => ({ start: 0, count: frames });

export function formatEta(seconds: number): string {
  if (seconds < 60) return `${Math.max(1, seconds)} s`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

/** Returns the function to call for each of `total` frames. It reports every fourth, soon with the time left. */
export function frameCounter(
  activity: string,
  total: number,
  report: (done: number, message: string) => void,
): () => void {
  const began = performance.now();
  let done = 0;
  return () => {
    if (++done % 4 !== 0) return;
    const secondsLeft = Math.round((((performance.now() - began) / 1000) * (total - done)) / done);
    report(done, done > 12 ? `${activity} · about ${formatEta(secondsLeft)} left` : activity);
  };
}

/** Frames that workers finish in any order, written in the order in which they were added. */
export class FramesInFlight {
  readonly #frames: Promise<Uint8Array>[] = [];
  readonly #signal: AbortSignal;
  readonly #write: (frame: Uint8Array) => Promise<void>;

  constructor(signal: AbortSignal, write: (frame: Uint8Array) => Promise<void>) {
    this.#signal = signal;
    this.#write = write;
  }

  add(frame: Promise<Uint8Array>): void {
    frame.catch(() => undefined); // It fails the run when its turn comes, unless the run has ended by then.
    this.#frames.push(frame);
  }

  /** Writes the oldest frames until no more than `depth` are left. */
  async drain(depth: number): Promise<void> {
    while (this.#frames.length > depth)
      await this.#write(await untilCancelled(this.#signal, this.#frames.shift()!));
  }
}
