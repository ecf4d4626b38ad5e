type Fields = Record<string, unknown>;

const isPlain = (value: unknown): value is Fields => typeof value === "object" && value !== null;

/**
 * Gives back the new value, in which every part that equals the old one is the old object itself. So what is
 * drawn from an unchanged part isn't drawn again. The new value is a message's own copy and may be written to.
 */
export function keepUnchanged<Value>(before: unknown, next: Value): Value {
  if (!isPlain(before) || !isPlain(next) || Array.isArray(before) !== Array.isArray(next)) return next;
  const names = Object.keys(next);
  let same = Object.keys(before).length === names.length;
  const earlier = Array.isArray(before) ? earlierItem(before) : (name: string) => before[name];
  for (const name of names) {
    const value = ((next as Fields)[name] = keepUnchanged(earlier(name, next[name]), next[name]));
    same &&= Object.is(value, before[name]) && name in before;
  }
  return same ? (before as Value) : next;
}

/** An item with an id is found again wherever it has moved to; two may share one, so its old place comes first. */
function earlierItem(before: unknown[]): (index: string, item: unknown) => unknown {
  const idOf = (item: unknown) => (isPlain(item) ? item.id : undefined);
  const byId = new Map(before.map((item) => [idOf(item), item]));
  return (index, item) => {
    const samePlace = before[Number(index)];
    return idOf(samePlace) === idOf(item) ? samePlace : byId.get(idOf(item));
  };
}
