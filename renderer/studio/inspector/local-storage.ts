import { recallText, rememberText } from "../../local-storage.ts";

/** A remembered value, from its JSON; null where there is none that can be read. */
export function recall(key: string): unknown {
  try {
    return JSON.parse(recallText(key) ?? "null");
  } catch {
    return null;
  }
}

export const remember = (key: string, value: unknown) => rememberText(key, JSON.stringify(value));
