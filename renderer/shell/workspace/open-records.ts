import { onSaveNow } from "../../../src/shared/bridge/index.ts";
import { toast } from "../kit/index.ts";
import { SyncedRecord, type RecordFile } from "./synced-record.ts";

/** After the process has asked for all edits it closes the workspace, or goes on with it within this time. */
const LEAVING_MS = 3000;

interface Shelved {
  record: SyncedRecord<any>;
  screens: number;
}

/**
 * The records that screens of one workspace edit, one for each file. A record outlives its screens until its edits
 * are saved: who comes back to a tab finds them.
 */
export class OpenRecords {
  readonly #shelf = new Map<string, Shelved>();

  find<Value extends object>(file: RecordFile<Value>): SyncedRecord<Value> {
    const known = this.#shelf.get(file.path);
    if (known) return known.record;
    const record = new SyncedRecord(file);
    this.#shelf.set(file.path, { record, screens: 0 });
    tellFailures(record);
    return record;
  }

  /** For as long as a screen shows the record; answers what ends that. */
  show(record: SyncedRecord<any>): () => void {
    const { path } = record.file;
    const shelved = this.#shelf.get(path) ?? { record, screens: 0 };
    this.#shelf.set(path, shelved);
    shelved.screens++;
    void record.refresh();
    return () => {
      shelved.screens--;
      record.flush().then(
        () => shelved.screens === 0 && !record.isWaiting && this.#shelf.delete(path),
        () => {}, // it has said so, and keeps its edits
      );
    };
  }

  changed(paths: readonly string[]): void {
    for (const path of paths) void this.#shelf.get(path)?.record.refresh();
  }

  /** Has the process wait for what isn't saved yet whenever it is about to close the page or its workspace. */
  saveWhenAsked(): () => void {
    return onSaveNow(() => {
      const records = [...this.#shelf.values()].map(({ record }) => record);
      const saves = records.filter(({ isWaiting }) => isWaiting).map((record) => record.flush());
      for (const record of records) record.hold(LEAVING_MS);
      return saves.length > 0 ? Promise.allSettled(saves) : undefined;
    });
  }

  /** The window has another workspace now. */
  abandon(): void {
    for (const { record } of this.#shelf.values()) record.abandon();
    this.#shelf.clear();
  }
}

/** One notice for each try that fails, gone with the next one. */
function tellFailures(record: SyncedRecord<any>): void {
  const id = `unsaved:${record.file.path}`;
  let told: string | undefined;
  record.subscribe(() => {
    const { saveError } = record.state;
    if (saveError === told) return;
    told = saveError;
    if (!saveError) return void toast.dismiss(id);
    toast.error(saveError, {
      id,
      duration: Infinity,
      description: "Your changes are kept here until they can be saved.",
      action: { label: "Try again", onClick: () => void record.flush().catch(() => {}) },
    });
  });
}
