import { Listeners } from "../../../shared/base/listeners.ts";
import type { Unsubscribe } from "../../contract.ts";

/** Requests from outside the app. They wait for the first listener, so none is lost while the app starts. */
export class Requests<Value> {
  readonly #listeners = new Listeners<[Value]>();
  #waiting: { value: Value; delivered: () => void }[] = [];

  /** Listeners that subscribe in one go hear the same requests. */
  on(listener: (value: Value) => void): Unsubscribe {
    setImmediate(() => this.#deliver());
    return this.#listeners.subscribe(listener);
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
      this.#listeners.emit(value);
      delivered();
    }
  }
}
