/**
 * JSON text that depends only on the value: members are sorted by name, absent ones are left out, and no
 * blank is written. Two sides that build an address from the same record get the same text.
 */
export function stableJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const record = value as Record<string, unknown>;
  const members = Object.keys(record)
    .filter((name) => record[name] !== undefined)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${stableJson(record[name])}`);
  return `{${members.join(",")}}`;
}

/**
 * A short name for a text: two 32-bit hashes over its UTF-16 code units, in base 36. It names addresses
 * and cache files, so it must never change. It is no protection against made-up collisions.
 */
export function hashString(text: string): string {
  let first = 2166136261;
  let second = 16777619;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    first = Math.imul(first ^ unit, 16777619);
    second = Math.imul(second + unit, 2246822519);
  }
  return (first >>> 0).toString(36) + (second >>> 0).toString(36);
}
