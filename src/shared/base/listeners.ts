/** The listeners of one event. One that throws is logged, and stops neither the others nor the sender. */
export class Listeners<Args extends unknown[] = []> {
  readonly #listeners = new Set<(...args: Args) => void>();

  get size(): number {
    return this.#listeners.size;
  }

  /** Returns the function that ends the subscription. */
  readonly subscribe = (listener: (...args: Args) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Calls the listeners that are subscribed at this moment. */
  readonly emit = (...args: Args): void => {
    for (const listener of [...this.#listeners]) {
      try {
        listener(...args);
      } catch (error) {
        // A page reports it as any uncaught error; Node has no such function.
        (globalThis.reportError ?? console.error)(error);
      }
    }
  };
}

/** The listeners of several events, by the event's name. */
export class NamedListeners<Name, Args extends unknown[] = []> {
  readonly #byName = new Map<Name, Listeners<Args>>();

  /** Every name that has had a listener. */
  names(): Iterator<Name> {
    return this.#byName.keys();
  }

  subscribe(name: Name, listener: (...args: Args) => void): () => void {
    if (!this.#byName.has(name)) this.#byName.set(name, new Listeners());
    return this.#byName.get(name)!.subscribe(listener);
  }

  emit(name: Name, ...args: Args): void {
    this.#byName.get(name)?.emit(...args);
  }
}
