// What a page remembers on this computer, as texts. Where it can't, it starts with the defaults each time.

export function recallText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function rememberText(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    // A full or forbidden store: nothing that the person could do about it here.
  }
}

/** A remembered value, from its JSON; null where there is none that can be read. */
export function recall(key: string): unknown {
  try {
    return JSON.parse(recallText(key) ?? "null");
  } catch {
    return null;
  }
}

export const remember = (key: string, value: unknown) => rememberText(key, JSON.stringify(value));

export function forgetText(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // A forbidden store holds nothing.
  }
}
