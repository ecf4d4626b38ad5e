import { useEffect, useState } from "react";
import type { SyncedRecord } from "../shell/workspace/index.ts";

/** For speakers and sections. */
export const newId = () => crypto.randomUUID().slice(0, 8);

/** Returns a lookup of one object for each record, which outlives the record's tab as its running work does. */
export function onePerRecord<Key extends object, Work>(create: (record: Key, slug: string) => Work) {
  const created = new WeakMap<Key, Work>();
  return (record: Key, slug: string): Work => {
    if (!created.has(record)) created.set(record, create(record, slug));
    return created.get(record)!;
  };
}

/** The undo steps of the tabs that were left, and the text that each showed. */
const left = new WeakMap<SyncedRecord<any>, { text: object; undo: unknown }>();

/**
 * A tab's undo steps, which whoever comes back finds again. If the text has changed by then they are created anew, or
 * an old paragraph would land in a new text.
 */
export function useLastingUndo<Text extends object, Undo>(
  record: SyncedRecord<Text>,
  create: () => Undo,
): Undo {
  const [undo] = useState(() => {
    const last = left.get(record) as { text: Text; undo: Undo } | undefined;
    return last && last.text === record.state.value ? last.undo : create();
  });
  useEffect(() => () => void left.set(record, { text: record.state.value!, undo }), [record, undo]);
  return undo;
}
