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
