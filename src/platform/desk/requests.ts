import type { Unsubscribe } from "../contract.ts";

/** Requests from outside the app. They wait for the first listener, so none is lost while the app starts. */
export class Requests<Value> {
  readonly #listeners = new Set<(value: Value) => void>();
  #waiting: { value: Value; delivered: () => void }[] = [];

  /** Listeners that subscribe in one go hear the same requests. */
  on(listener: (value: Value) => void): Unsubscribe {
    this.#listeners.add(listener);
    setImmediate(() => this.#deliver());
    return () => this.#listeners.delete(listener);
  }

  /** Resolves when the app has heard of it. */
  add(value: Value): Promise<void> {
    return new Promise((delivered) => {
      this.#waiting.push({ value, delivered });
      this.#deliver();
    });
  }

  #deliver(): void {
    if (this.#listeners.size === 0) return;
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const { value, delivered } of waiting) {
      for (const listener of [...this.#listeners]) {
        try {
          listener(value);
        } catch (error) {
          console.error("[desk] a request from outside failed", error);
        }
      }
      delivered();
    }
  }
}
