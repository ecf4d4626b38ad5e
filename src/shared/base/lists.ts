/** Names within a sentence: "Ann", "Ann and Ben", "Ann, Ben and Cleo". */
export const listNames = (names: readonly string[]): string =>
  names.length > 1 ? `${names.slice(0, -1).join(", ")} and ${names.at(-1)}` : (names[0] ?? "");
