/** Whether a value is what JSON calls an object: not null, and no list. */
export const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const asPlainObject = (value: unknown): Record<string, unknown> | null =>
  isPlainObject(value) ? value : null;

/** The fields of a value from outside; none when it is no object. */
export const fieldsOf = (value: unknown): Record<string, unknown> => asPlainObject(value) ?? {};

/** The object that a JSON text holds; null when it holds something else or is no JSON. */
export function parseObject(text: string): Record<string, unknown> | null {
  try {
    return asPlainObject(JSON.parse(text));
  } catch {
    return null;
  }
}

/** Whether a value is a string that isn't empty. */
export const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
