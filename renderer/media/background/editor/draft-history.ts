import type { BackgroundEffect } from "../../../../src/shared/background.ts";
import { Store } from "../../../store.ts";

/** Coalescing changes that follow each other faster than this are one undo step. Milliseconds. */
const COALESCE_MS = 450;
const MAX_PAST = 100;

export interface DraftStates {
  /** Oldest first. */
  past: readonly BackgroundEffect[];
  present: BackgroundEffect;
  /** The draft that redo brings back comes first. */
  future: readonly BackgroundEffect[];
}

/**
 * Makes the next draft from the one that is current by then, so that an answer which took a while keeps what was
 * changed meanwhile. With `coalesce`, quick changes in a row are one undo step.
 */
export type ChangeDraft = (
  change: (draft: BackgroundEffect) => BackgroundEffect,
  options?: { coalesce: boolean },
) => void;

/** The effect that is being edited, with undo and redo. Every change is a step, also one that changes nothing. */
export class DraftHistory extends Store<DraftStates> {
  readonly #now: () => number;
  /** When the last step was made, if another change may still join it. */
  #coalescedAt: number | null = null;

  constructor(initial: BackgroundEffect, now: () => number) {
    super({ past: [], present: initial, future: [] });
    this.#now = now;
  }

  readonly change: ChangeDraft = (change, { coalesce } = { coalesce: false }) => {
    const { past, present } = this.state;
    const now = this.#now();
    const joins = coalesce && this.#coalescedAt !== null && now - this.#coalescedAt < COALESCE_MS;
    this.#coalescedAt = coalesce ? now : null;
    this.set({
      past: joins ? past : [...past, present].slice(-MAX_PAST),
      present: change(present),
      future: [],
    });
  };

  readonly undo = (): void => {
    const { past, present, future } = this.state;
    const previous = past.at(-1);
    if (previous) this.#goTo({ past: past.slice(0, -1), present: previous, future: [present, ...future] });
  };

  readonly redo = (): void => {
    const { past, present, future } = this.state;
    const [next, ...later] = future;
    if (next) this.#goTo({ past: [...past, present], present: next, future: later });
  };

  #goTo(states: DraftStates): void {
    this.#coalescedAt = null;
    this.set(states);
  }
}
