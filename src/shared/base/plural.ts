/** A number with its noun: "1 section", "0 sections". */
export const plural = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;
