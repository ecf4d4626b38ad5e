export interface Selection {
  /** Also of entries that the filters hide. */
  ids: ReadonlySet<string>;
  /** Where a range starts: the entry that was last toggled by itself. */
  anchor?: string;
}

export const NO_SELECTION: Selection = { ids: new Set() };

/** A range adds everything from the anchor to the entry, in the order shown; without a shown anchor it toggles. */
export function toggleSelect(
  { ids, anchor }: Selection,
  id: string,
  isRange: boolean,
  order: readonly string[],
): Selection {
  const ends = [anchor === undefined ? -1 : order.indexOf(anchor), order.indexOf(id)];
  if (isRange && !ends.includes(-1)) {
    return { ids: ids.union(new Set(order.slice(Math.min(...ends), Math.max(...ends) + 1))), anchor };
  }
  return { ids: ids.symmetricDifference(new Set([id])), anchor: isRange ? anchor : id };
}

export const hasAll = ({ ids }: Selection, group: readonly string[]) => group.every((id) => ids.has(id));

/** Takes a group out when all of it is selected, and puts all of it in otherwise. */
export function toggleGroup(selection: Selection, group: readonly string[]): Selection {
  const change = hasAll(selection, group) ? "difference" : "union";
  return { ...selection, ids: selection.ids[change](new Set(group)) };
}

/** Drops the ids of entries that have gone. Returns the same selection when there are none. */
export function keepExisting(selection: Selection, existing: readonly string[]): Selection {
  const ids = selection.ids.intersection(new Set(existing));
  return ids.size === selection.ids.size ? selection : { ...selection, ids };
}
