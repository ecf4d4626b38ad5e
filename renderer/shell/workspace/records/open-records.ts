import { onSaveNow } from "../../../../src/shared/bridge/index.ts";
import { toast } from "../../kit/index.ts";
import { SyncedRecord, type RecordFile } from "./synced-record.ts";

/** After the process has asked for all edits it closes the workspace, or goes on with it within this time. */
const LEAVING_MS = 3000;

/**
 * The records that screens of one workspace edit, one for each file. A record stays open as long as its workspace:
 * it follows its file for work that outlives a screen, and who comes back to a tab finds edits that aren't saved yet.
 */
export class OpenRecords {
  readonly #records = new Map<string, SyncedRecord<any>>();

  find<Value extends object>(file: RecordFile<Value>): SyncedRecord<Value> {
    const known = this.#records.get(file.path);
    if (known) return known;
    const record = new SyncedRecord(file);
    this.#records.set(file.path, record);
    reportFailures(record);
    return record;
  }

  changed(paths: readonly string[]): void {
    for (const path of paths) void this.#records.get(path)?.refresh();
  }

  /** Saves what waits in any of them. A record reports its own failure. */
  async saveAll(): Promise<void> {
    await Promise.all([...this.#records.values()].map((record) => record.leave()));
  }

  /** Has the process wait for what isn't saved yet whenever it is about to close the page or its workspace. */
  saveWhenAsked(): () => void {
    const save = (isLeaving: boolean) => {
      const records = [...this.#records.values()];
      if (isLeaving) for (const record of records) record.sendRest();
      const saves = records.filter(({ isWaiting }) => isWaiting).map((record) => record.leave());
      for (const record of records) record.hold(LEAVING_MS);
      return saves.length > 0 ? Promise.all(saves) : undefined;
    };
    return onSaveNow(save, () => this.#records.values().some(({ state }) => state.saveError));
  }

  /** The window has another workspace now. */
  abandon(): void {
    for (const record of this.#records.values()) record.abandon();
  }
}

/** One notice for each try that fails, gone with the next one. */
function reportFailures(record: SyncedRecord<any>): void {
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
