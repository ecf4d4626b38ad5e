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

/** Items with an id are found again wherever they have moved to. */
function earlierItem(before: unknown[]): (index: string, item: unknown) => unknown {
  const byId = new Map(before.map((item) => [isPlain(item) ? item.id : undefined, item]));
  return (index, item) =>
    isPlain(item) && typeof item.id === "string" ? byId.get(item.id) : before[Number(index)];
}
