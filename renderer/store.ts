import { useSyncExternalStore } from "react";

/** State that lives outside React. Its class replaces it through `set`; screens read it with `useStore`. */
export class Store<State> {
  #state: State;
  readonly #listeners = new Set<() => void>();

  constructor(state: State) {
    this.#state = state;
  }

  get state(): State {
    return this.#state;
  }

  protected set(state: State): void {
    if (Object.is(state, this.#state)) return;
    this.#state = state;
    for (const listener of [...this.#listeners]) listener();
  }

  /** Somebody begins to look. */
  protected watched(): void {}

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    this.watched();
    return () => this.#listeners.delete(listener);
  };
}

export const useStore = <State>(store: Store<State>): State =>
  useSyncExternalStore(store.subscribe, () => store.state);

/**
 * Something whose every change the process tells. It is asked for once, when the first screen shows it, and
 * undefined until it is known.
 */
export class Told<Value> extends Store<Value | undefined> {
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
    let isTold = false;
    this.#listen((value) => {
      isTold = true;
      this.set(value);
    });
    this.#ask().then(
      // What was told meanwhile is newer than this answer.
      (value) => !isTold && this.set(value),
      (error: unknown) => console.error(error),
    );
  }
}

/** Of requests that overlap, only the newest one's answer counts. */
export class Newest {
  #count = 0;

  /** Begins a request; answers whether it is still the newest. */
  start(): () => boolean {
    const number = ++this.#count;
    return () => number === this.#count;
  }
}
