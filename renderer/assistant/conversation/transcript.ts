import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { Store } from "../../store.ts";
import type { Part } from "./messages.ts";

/**
 * The messages as they are drawn. The chat state holder copies every part of the growing message at each chunk;
 * here a part or message that hasn't changed stays the same object, so that views can skip it.
 */
export class Transcript extends Store<ChatMessage[]> {
  show(messages: ChatMessage[]): void {
    const next = messages.map((message, index) => reuseMessage(this.state[index], message));
    if (!sameEntries(next, this.state)) this.set(next);
  }
}

function reuseMessage(shown: ChatMessage | undefined, message: ChatMessage): ChatMessage {
  if (shown === message) return shown;
  const isSame = shown?.id === message.id;
  const parts = message.parts.map((part, index) => reusePart(isSame ? shown.parts[index] : undefined, part));
  return isSame && sameEntries(parts, shown.parts) ? shown : { ...message, parts };
}

/** A changed part is copied: the holder goes on writing into the first message that it hands out. */
function reusePart(shown: Part | undefined, part: Part): Part {
  const isSame = shown && Object.keys({ ...shown, ...part }).every((field) => shown[field] === part[field]);
  return isSame ? shown : { ...part };
}

const sameEntries = (one: unknown[], other: unknown[]) =>
  one.length === other.length && one.every((entry, index) => entry === other[index]);
