/** Small things for putting texts together for a model. */
import type { ChatMessage } from "../../shared/assistant/chat.ts";

type Piece = string | false | null | undefined;

/** Joins the pieces that have text. */
export const joined = (separator: string, ...pieces: Piece[]): string =>
  pieces.filter(Boolean).join(separator);
export const lines = (...pieces: Piece[]): string => joined("\n", ...pieces);
export const paragraphs = (...pieces: Piece[]): string => joined("\n\n", ...pieces);

export const messageText = (message: ChatMessage | undefined): string =>
  (message?.parts ?? [])
    .flatMap((part) => (part.type === "text" ? [part.text] : []))
    .join("\n")
    .trim();

/** What the user has just said; null when the turn continues a reply, or the message has no text. */
export const latestUserText = (messages: readonly ChatMessage[]): string | null =>
  (messages.at(-1)?.role === "user" && messageText(messages.at(-1))) || null;

/** Null in place of what can't be read. */
export function orNull<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}
