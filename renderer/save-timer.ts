import { SYSTEM_CLOCK, type Clock } from "./clock.ts";

export interface SaveTimerOptions {
  save: () => void;
  /** How long nothing must have been edited before it is saved. Milliseconds. */
  pauseMs: number;
  /** Without a pause, edits are saved after so long: more isn't lost when the page or the computer fails. */
  longestMs?: number;
  clock?: Clock;
}

/** Says when edits are saved that need no button for it: when they pause, and now and then while they don't. */
export class SaveTimer {
  readonly #save: () => void;
  readonly #pauseMs: number;
  readonly #longestMs: number;
  readonly #clock: Clock;
  #cancel: (() => void) | null = null;
  /** When the first of the edits was made that wait. */
  #waitingSince: number | null = null;
  #heldUntil = 0;

  constructor({ save, pauseMs, longestMs = 3000, clock = SYSTEM_CLOCK }: SaveTimerOptions) {
    this.#save = save;
    this.#pauseMs = pauseMs;
    this.#longestMs = longestMs;
    this.#clock = clock;
  }

  get isRunning(): boolean {
    return this.#cancel !== null;
  }

  /** Something was edited. */
  restart(): void {
    this.#cancel?.();
    const now = this.#clock.now();
    this.#waitingSince ??= now;
    const saveAt = Math.min(now + this.#pauseMs, this.#waitingSince + this.#longestMs);
    const wait = Math.max(saveAt, this.#heldUntil) - now;
    // In a page that hardly keeps up with the keys, no timer would get its turn.
    if (wait <= 0) this.#run();
    else this.#cancel = this.#clock.after(wait, () => this.#run());
  }

  #run(): void {
    this.stop();
    this.#save();
  }

  /** Nothing waits any more, or it is saved by other means. */
  stop(): void {
    this.#cancel?.();
    this.#cancel = null;
    this.#waitingSince = null;
  }

  /** The file may soon be out of reach: whatever is edited from now on waits so long before it is saved. */
  hold(milliseconds: number): void {
    this.#heldUntil = this.#clock.now() + milliseconds;
  }
}
