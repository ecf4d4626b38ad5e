/** The first twelve words of a text. */
export function excerpt(text: string): string {
  const words = text.trim().split(/\s+/);
  return words.length > 12 ? `${words.slice(0, 12).join(" ")}…` : text.trim();
}
