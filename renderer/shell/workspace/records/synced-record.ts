import { stableJson } from "../../../../src/shared/base/hash.ts";
import type { SaveResult } from "../../../../src/shared/workspace/videos.ts";
import { ipcErrorMessage } from "../../../api.ts";
import { SaveTimer } from "../../../save-timer.ts";
import { LatestRequest, Store } from "../../../store.ts";

/** How often in a row a save may find the file changed before it gives up. */
const MAX_ATTEMPTS = 10;

/** A record that has a file of the workspace to itself, such as a video's script. */
export interface RecordFile<Value extends object> {
  /** In the workspace; a change of this path makes the record look again. */
  path: string;
  read(): Promise<Value>;
  /** Writes only if the file still holds `base`, where one is named. */
  write(value: Value, base?: Value): Promise<SaveResult<Value>>;
  /** How long nobody must have edited before it is saved, in milliseconds. Who doesn't pause is saved, too. */
  quietMs?: number;
  /** What is left once everything is taken away that a save and a read may change, such as blanks at the end. */
  normal?(value: Value): unknown;
  /**
   * Fills in what a record can't be saved without, and returns a complete one as it is. The file gets the complete
   * one; the screen shows it only when it is opened again.
   */
  complete?(value: Value, stored: Value): Value;
}

export interface RecordState<Value> {
  /** The working copy, undefined until it has been read. */
  value?: Value;
  /** Why the file couldn't be read the last time. */
  readError?: string;
  /** Why the last save failed. What was edited is still here and goes along with the next one. */
  saveError?: string;
  /** Until the next edit: the working copy as it would be, had the last merge let the edits win. */
  overruled?: Value;
}

/** Brings together two versions that began as the same one. Where both changed the same thing, the winner has it. */
export type Merge<Value> = (
  versions: { base: Value; mine: Value; theirs: Value },
  winner: "mine" | "theirs",
) => Value;

interface Edit<Value> {
  apply: (now: Value) => Value;
  /** Of an edit that replaces the record as a whole. */
  merge?: Merge<Value>;
}

/**
 * The working copy of a record that a screen edits while others may change its file. It is shown at once, saved
 * when the edits pause, and follows the file. Its own saves, which come back as changes of the file, are recognised
 * by their content; anything else in the file is somebody else's change, and is taken over.
 *
 * Saves run one after another, and nothing is believed that was read beside one. Each names the content that it
 * started from, so none overwrites a change that hasn't been seen here.
 */
export class SyncedRecord<Value extends object> extends Store<RecordState<Value>> {
  readonly file: RecordFile<Value>;
  /** The file's content as far as it is known, as the process gave it. */
  #stored: Value | undefined;
  /** The same, in its normal form. */
  #known = "";
  /** What the file doesn't have yet, in the order in which it was edited. */
  #edits: Edit<Value>[] = [];
  readonly #reads = new LatestRequest();
  #saving: Promise<void> | undefined;
  /** The working copy as it was last sent to be written. */
  #sent: Value | undefined;
  readonly #timer: SaveTimer;
  #isAbandoned = false;

  constructor(file: RecordFile<Value>) {
    super({});
    this.file = file;
    const save = () => void this.flush().catch(() => {});
    this.#timer = new SaveTimer({ save, pauseMs: file.quietMs ?? 500 });
  }

  get isWaiting(): boolean {
    return this.#edits.length > 0;
  }

  /** The window has another workspace: work that is still running must send nothing more. */
  get isAbandoned(): boolean {
    return this.#isAbandoned;
  }

  /** Changes a part of the record. `change` may run again on a newer record, so it must be pure. */
  edit(change: (now: Value) => Value): void {
    this.#add({ apply: change });
  }

  /** Changes the record as a whole. If the file changes before this is saved, both are merged, and the file wins. */
  replace(value: Value, merge: Merge<Value>): void {
    this.#add({ apply: () => value, merge });
  }

  /** Looks whether somebody else has changed the file. */
  async refresh(): Promise<void> {
    while (this.#saving) await this.#saving.catch(() => {});
    if (this.#isAbandoned) return;
    const isNewest = this.#reads.start();
    try {
      const found = await this.file.read();
      if (isNewest() && !this.#isAbandoned) this.#take(found);
    } catch (error) {
      if (isNewest()) this.set({ ...this.state, readError: ipcErrorMessage(error) });
    }
  }

  /** Saves at once what waits. Rejects when that fails, which the record has then reported itself. */
  async flush(): Promise<void> {
    while (this.#saving) await this.#saving.catch(() => {});
    this.#timer.stop();
    if (!this.isWaiting || this.#isAbandoned) return;
    this.#saving = this.#save();
    try {
      await this.#saving;
    } catch (error) {
      this.set({ ...this.state, saveError: ipcErrorMessage(error) });
      void this.refresh(); // in place of a reading that the save has dropped
      throw error;
    } finally {
      this.#saving = undefined;
    }
  }

  /** Saves at once, and returns whether work can go on: not when that failed or the workspace has gone. */
  saved(): Promise<boolean> {
    return this.flush().then(
      () => !this.#isAbandoned,
      () => false,
    );
  }

  /**
   * Sends a request that reads or changes the file: what waits is saved before, and the file is read again after.
   * Returns undefined when the save failed or the workspace has gone. Rejects only with the request's own error.
   */
  async request<Result>(send: () => Promise<Result>): Promise<{ result: Result } | undefined> {
    if (!(await this.saved())) return undefined;
    try {
      const result = await send().finally(() => this.refresh());
      return this.#isAbandoned ? undefined : { result };
    } catch (error) {
      if (this.#isAbandoned) return undefined;
      throw error;
    }
  }

  /** A screen or the window goes: saves what waits. */
  async leave(): Promise<void> {
    const { value } = this.state;
    if (value) this.set({ ...this.state, value: this.#complete(value), overruled: undefined });
    await this.flush().catch(() => {});
  }

  /**
   * The page goes away in this moment: sends the edits that would wait for the running save. What that save leaves in
   * the file isn't known yet, so they go without a base.
   */
  sendRest(): void {
    if (!this.#saving || this.#isAbandoned || this.state.value === this.#sent) return;
    this.#sent = this.state.value!;
    this.file.write(this.#complete(this.#sent)).catch(() => {});
  }

  /** The file may soon be out of reach: whatever is edited from now on waits so long before it is saved. */
  hold(milliseconds: number): void {
    this.#timer.hold(milliseconds);
    if (this.isWaiting) this.#schedule();
  }

  /** The file is out of reach, and another one may have its path. Nothing is saved any more. */
  abandon(): void {
    this.#isAbandoned = true;
    this.#timer.stop();
  }

  #add(edit: Edit<Value>): void {
    const { value } = this.state;
    if (!value) return;
    this.#edits.push(edit);
    this.set({ ...this.state, value: edit.apply(value), overruled: undefined });
    this.#schedule();
  }

  #schedule(): void {
    if (!this.#isAbandoned) this.#timer.restart();
  }

  #complete(value: Value): Value {
    return this.file.complete?.(value, this.#stored!) ?? value;
  }

  async #save(): Promise<void> {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      if (!this.isWaiting || this.#isAbandoned) return;
      const shown = this.state.value!;
      const value = this.#complete(shown);
      const count = this.#edits.length;
      const text = this.#textOf(value);
      if (this.state.saveError) this.set({ value: shown });
      if (text === this.#known) return void this.#edits.splice(0, count);

      this.#reads.start();
      this.#sent = shown;
      const { written, stored } = await this.file.write(value, this.#stored!);
      if (written) {
        this.#edits.splice(0, count);
        this.#known = text;
      }
      // What was written may have been corrected on its way.
      this.#take(stored, { isOwn: written });
      if (written) return;
    }
    throw new Error(`Another program keeps changing ${this.file.path}.`);
  }

  #take(stored: Value, { isOwn = false } = {}): void {
    const base = this.#stored;
    this.#stored = stored;
    const text = this.#textOf(stored);
    const { readError, ...state } = this.state;
    if (text === this.#known) {
      if (!readError) return;
      this.set(state);
      if (this.isWaiting) this.#schedule(); // no save got through meanwhile
      return;
    }
    this.#known = text;
    const overruled = isOwn ? undefined : this.#merge(base!, stored);
    const value = this.#edits.reduce((now, { apply }) => apply(now), stored);
    this.set(this.isWaiting ? { ...state, value, overruled } : { value });
    if (this.isWaiting) this.#schedule();
  }

  /** Lays the last edit of the whole record, which holds all before it, over what others have changed since `base`. */
  #merge(base: Value, theirs: Value): Value | undefined {
    const last = this.#edits.findLastIndex(({ merge }) => merge);
    const { apply, merge } = this.#edits[last] ?? {};
    if (!apply || !merge) return undefined;
    const versions = { base, mine: apply(theirs), theirs };
    const merged = merge(versions, "theirs");
    this.#edits.splice(0, last + 1, { apply: () => merged, merge });
    return merge(versions, "mine");
  }

  #textOf(value: Value): string {
    return stableJson(this.file.normal ? this.file.normal(value) : value);
  }
}
