import { useSyncExternalStore } from "react";
import { Listeners } from "../src/shared/base/listeners.ts";

/** State that lives outside React. Its class replaces it through `set`; screens read it with `useStore`. */
export class Store<State> {
  #state: State;
  readonly #listeners = new Listeners();

  constructor(state: State) {
    this.#state = state;
  }

  get state(): State {
    return this.#state;
  }

  protected set(state: State): void {
    if (Object.is(state, this.#state)) return;
    this.#state = state;
    this.#listeners.emit();
  }

  /** Called whenever a listener subscribes. */
  protected watched(): void {}

  readonly subscribe = (listener: () => void): (() => void) => {
    const unsubscribe = this.#listeners.subscribe(listener);
    this.watched();
    return unsubscribe;
  };
}

export const useStore = <State>(store: Store<State>): State =>
  useSyncExternalStore(store.subscribe, () => store.state);

/** One fact of a store; redraws only when that changes. `select` must return the same value for the same state. */
export const useSelected = <State, Fact>(store: Store<State>, select: (state: State) => Fact): Fact =>
  useSyncExternalStore(store.subscribe, () => select(store.state));

/**
 * A value of the process, which pushes its every change. It is requested once, when the first screen shows it,
 * and undefined until it is known.
 */
export class RemoteStore<Value> extends Store<Value | undefined> {
  readonly #ask: () => Promise<Value>;
  readonly #listen: (listener: (value: Value) => void) => void;
  #isFollowed = false;

  constructor(ask: () => Promise<Value>, listen: (listener: (value: Value) => void) => void) {
    super(undefined);
    this.#ask = ask;
    this.#listen = listen;
  }

  protected override watched(): void {
    if (this.#isFollowed) return;
    this.#isFollowed = true;
    let wasPushed = false;
    this.#listen((value) => {
      wasPushed = true;
      this.set(value);
    });
    this.#ask().then(
      // What was pushed meanwhile is newer than this answer.
      (value) => !wasPushed && this.set(value),
      (error: unknown) => console.error(error),
    );
  }
}

/** Of requests that overlap, only the newest one's answer counts. */
export class LatestRequest {
  #count = 0;

  /** Begins a request; returns a check of whether it is still the latest. */
  start(): () => boolean {
    const number = ++this.#count;
    return () => number === this.#count;
  }
}
