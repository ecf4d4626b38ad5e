import type { Clock } from "../clock.ts";
import { SaveTimer } from "../save-timer.ts";

const DELAY_MS = 400;

export interface AutosaveOptions<Value> {
  send(value: Value): Promise<void>;
  /** Fetches the snapshot again; resolves with whether it came. */
  refresh(): Promise<boolean>;
  /** Called for the first failure since the last success. */
  onError?(error: unknown): void;
  clock: Clock;
}

/** Saves a value a moment after its last change. It outlives the screen that changes it. */
export class Autosave<Value> {
  readonly #options: AutosaveOptions<Value>;
  #newest: Value | undefined;
  /** The newest value hasn't been sent, or was refused. */
  #isWaiting = false;
  #hasFailed = false;
  #saving: Promise<void> | undefined;
  readonly #timer: SaveTimer;

  constructor(options: AutosaveOptions<Value>) {
    this.#options = options;
    this.#timer = new SaveTimer({ save: () => void this.flush(), pauseMs: DELAY_MS, clock: options.clock });
  }

  /** The value that the snapshot doesn't show yet, if there is one. */
  get newest(): Value | undefined {
    return this.#newest;
  }

  change(value: Value): void {
    this.#newest = value;
    this.#isWaiting = true;
    this.#timer.restart();
  }

  /** Sends what waits. Resolves when that, or the save under way, has ended. */
  flush(): Promise<void> | undefined {
    if (!this.#isWaiting) return this.#saving;
    return (this.#saving = this.save(this.#newest!).catch((error: unknown) => {
      if (!this.#hasFailed) this.#options.onError?.(error);
      this.#hasFailed = true;
    }));
  }

  /** Sends a value at once, in place of what waits. Its failure is the caller's to show. */
  async save(value: Value): Promise<void> {
    this.#timer.stop();
    this.#newest = value;
    this.#isWaiting = false;
    try {
      await this.#options.send(value);
    } catch (error) {
      if (this.#newest === value) this.#isWaiting = true;
      throw error;
    }
    this.#hasFailed = false;
    void this.#options.refresh().then((isFresh) => {
      if (isFresh && this.#newest === value && !this.#isWaiting) this.#newest = undefined;
    });
  }
}
