import type { TimeRange } from "../../../src/shared/narration/take-edits.ts";
import type { Clock } from "../../clock.ts";
import { Store } from "../../store.ts";

/** Seconds before the end from which "play" begins anew. */
const NEAR_END = 0.05;
/** Seconds. An element may report a hair less than the position that it was given. */
const SEEK_TOLERANCE = 0.001;

export interface PlayerState {
  playing: boolean;
  /** Seconds of the take as it was recorded. It changes with every display frame: subscribe to a part of it. */
  time: number;
}

/** Plays a take as its edits leave it, by jumping over what is cut. */
export class TakePlayer extends Store<PlayerState> {
  readonly #clock: Clock;
  /** Returns the kept segments as they are now. Without any, nothing is skipped. */
  readonly #segments: () => readonly TimeRange[];
  #media: HTMLMediaElement | undefined;
  #cancelTick = () => {};

  constructor(clock: Clock, segments: () => readonly TimeRange[] = () => []) {
    super({ playing: false, time: 0 });
    this.#clock = clock;
    this.#segments = segments;
  }

  /** Binds the element, as a ref does. Returns what unbinds it. */
  readonly attach = (media: HTMLMediaElement | null): (() => void) | undefined => {
    if (!media) return undefined;
    const bound = new AbortController();
    for (const event of ["play", "pause", "seeked", "error"])
      media.addEventListener(event, this.#tick, bound);
    media.addEventListener("ended", () => this.#rewind(media), bound);
    this.#media = media;
    return () => {
      bound.abort();
      media.pause();
      this.#cancelTick();
      this.#media = undefined;
    };
  };

  /** A time inside a cut leads to the next kept stretch. */
  seek(time: number): void {
    if (!this.#media) return;
    this.#media.currentTime = Math.max(time, this.#segments().find(({ end }) => end > time)?.start ?? 0);
    this.#tick();
  }

  readonly toggle = (): void => {
    const media = this.#media;
    if (!media?.paused) return media?.pause();
    if (media.currentTime >= (this.#segments().at(-1)?.end ?? Infinity) - NEAR_END) this.#rewind(media);
    this.#play();
  };

  playFrom(time: number): void {
    this.seek(time);
    this.#play();
  }

  #play(): void {
    this.#media?.play().catch(() => {});
  }

  #rewind(media: HTMLMediaElement): void {
    const [first] = this.#segments();
    if (first) media.currentTime = first.start;
  }

  readonly #tick = (): void => {
    const media = this.#media;
    if (!media) return;
    this.#cancelTick();
    const segments = this.#segments();
    const segment = segments.find(({ end }) => end > media.currentTime);
    if (!media.paused && segments.length > 0) {
      if (!segment) {
        media.pause();
        this.#rewind(media);
      } else if (media.currentTime < segment.start - SEEK_TOLERANCE) media.currentTime = segment.start;
    }
    const playing = !media.paused && !media.error;
    this.set({ playing, time: media.currentTime });
    if (!playing) return;
    const frame = requestAnimationFrame(this.#tick);
    // A covered window has no display frames, and must jump at the next cut all the same.
    const cancelTimer =
      segment && this.#clock.after(Math.ceil((segment.end - media.currentTime) * 1000), this.#tick);
    this.#cancelTick = () => {
      cancelAnimationFrame(frame);
      cancelTimer?.();
    };
  };
}
