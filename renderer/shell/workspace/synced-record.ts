import { stableJson } from "../../../src/shared/base/hash.ts";
import { ipcErrorMessage } from "../../api.ts";
import { LatestRequest, Store } from "../../store.ts";

/** A record that has a file of the workspace to itself, such as a video's script. */
export interface RecordFile<Value extends object> {
  /** In the workspace; a change of this path makes the record look again. */
  path: string;
  read(): Promise<Value>;
  write(value: Value): Promise<unknown>;
  /** How long nobody must have edited before it is saved, in milliseconds. */
  quietMs?: number;
  /** What is left once everything is taken away that a save and a read may change, such as blanks at the end. */
  normal?(value: Value): unknown;
  /** Whether it can be saved as it is. */
  isComplete?(value: Value): boolean;
}

export interface RecordState<Value> {
  /** The working copy, undefined until it has been read. */
  value?: Value;
  /** Why the file couldn't be read the last time. */
  readError?: string;
  /** Why the last save failed. What was edited is still here and goes along with the next one. */
  saveError?: string;
}

interface Edit<Value> {
  apply: (now: Value) => Value;
  isWhole: boolean;
}

/**
 * The working copy of a record that a screen edits while others may change its file. It is shown at once, saved
 * when the edits pause, and follows the file. Its own saves, which come back as changes of the file, are recognised
 * by their content; anything else in the file is somebody else's change, and is taken over.
 *
 * Saves run one after another, and nothing is believed that was read beside one.
 */
export class SyncedRecord<Value extends object> extends Store<RecordState<Value>> {
  readonly file: RecordFile<Value>;
  /** The file's content as far as it is known, in its normal form. */
  #known = "";
  /** What the file doesn't have yet, in the order in which it was edited. */
  #edits: Edit<Value>[] = [];
  readonly #reads = new LatestRequest();
  #saving: Promise<void> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #heldUntil = 0;
  #isAbandoned = false;

  constructor(file: RecordFile<Value>) {
    super({});
    this.file = file;
  }

  get isWaiting(): boolean {
    return this.#edits.length > 0;
  }

  /** Changes a part of the record. `change` may run again on a newer record, so it does nothing but answer. */
  edit(change: (now: Value) => Value): void {
    this.#add({ apply: change, isWhole: false });
  }

  /** Changes the record as a whole. If the file changes before this is saved, the file wins. */
  replace(value: Value): void {
    this.#add({ apply: () => value, isWhole: true });
  }

  /** Looks whether somebody else has changed the file. */
  async refresh(): Promise<void> {
    while (this.#saving) await this.#saving.catch(() => {});
    const isNewest = this.#reads.start();
    try {
      const found = await this.file.read();
      if (isNewest() && !this.#isAbandoned) this.#take(found);
    } catch (error) {
      if (isNewest()) this.set({ ...this.state, readError: ipcErrorMessage(error) });
    }
  }

  /** Saves at once what waits. Rejects when that fails. */
  async flush(): Promise<void> {
    while (this.#saving) await this.#saving.catch(() => {});
    clearTimeout(this.#timer);
    const { value } = this.state;
    if (!value || !this.isWaiting || this.#isAbandoned) return;
    if (this.file.isComplete?.(value) === false) return;
    this.#saving = this.#save(value);
    try {
      await this.#saving;
    } finally {
      this.#saving = undefined;
    }
  }

  /** The file may soon be out of reach: whatever is edited from now on waits so long before it is saved. */
  hold(milliseconds: number): void {
    this.#heldUntil = Date.now() + milliseconds;
    if (this.isWaiting) this.#schedule();
  }

  /** The file is out of reach, and another one may have its path. Nothing is saved any more. */
  abandon(): void {
    this.#isAbandoned = true;
    clearTimeout(this.#timer);
  }

  #add(edit: Edit<Value>): void {
    const { value } = this.state;
    if (!value) return;
    this.#edits.push(edit);
    this.set({ ...this.state, value: edit.apply(value) });
    this.#schedule();
  }

  #schedule(): void {
    clearTimeout(this.#timer);
    if (this.#isAbandoned) return;
    const quiet = this.file.quietMs ?? 500;
    this.#timer = setTimeout(
      async () => {
        // Changes are reported a moment late. Looking first, no save overwrites what nobody here has seen yet.
        await this.refresh();
        await this.flush().catch(() => {});
      },
      Math.max(quiet, this.#heldUntil - Date.now()),
    );
  }

  async #save(value: Value): Promise<void> {
    const count = this.#edits.length;
    const text = this.#textOf(value);
    this.#reads.start();
    if (text !== this.#known) {
      if (this.state.saveError) this.set({ value: this.state.value });
      try {
        await this.file.write(value);
      } catch (error) {
        this.set({ ...this.state, saveError: ipcErrorMessage(error) });
        throw error;
      }
      this.#known = text;
    }
    this.#edits.splice(0, count);
    this.set({ value: this.state.value });
  }

  #take(found: Value): void {
    const text = this.#textOf(found);
    const { readError, ...state } = this.state;
    if (text === this.#known) {
      if (readError) this.set(state);
      return;
    }
    this.#known = text;
    this.#edits = this.#edits.filter(({ isWhole }) => !isWhole);
    const value = this.#edits.reduce((now, { apply }) => apply(now), found);
    this.set(this.isWaiting ? { ...state, value } : { value });
    if (this.isWaiting) this.#schedule();
  }

  #textOf(value: Value): string {
    return stableJson(this.file.normal ? this.file.normal(value) : value);
  }
}
