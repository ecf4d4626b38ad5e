/** The longest that a stalled video holds playback back, in milliseconds. */
const LONGEST_HOLD_MS = 4000;

/** Which of the preview's videos lack the data for the coming moment, since when. */
const waiting = new Map<string, number>();
let on = false;

export const bufferingTracker = {
  start(): void {
    on = true;
  },
  stop(): void {
    on = false;
    waiting.clear();
  },
  /** Looks at a video again. One that still stalls keeps its time: it isn't waited for a second time. */
  track(id: string, video: HTMLVideoElement, atEnd: boolean): void {
    const lacksData = video.seeking || video.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
    if (!on || atEnd || video.error || !lacksData) waiting.delete(id);
    else if (!waiting.has(id)) waiting.set(id, performance.now());
  },
  forget(id: string): void {
    waiting.delete(id);
  },
  isBuffering(now: number): boolean {
    return waiting.values().some((since) => now - since <= LONGEST_HOLD_MS);
  },
};
