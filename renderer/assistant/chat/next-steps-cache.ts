import type { NextStep } from "../../../src/shared/assistant/chat.ts";
import { fieldsOf } from "../../../src/shared/base/objects.ts";
import * as storage from "../../local-storage.ts";
import { recordsOf, textOf } from "../conversation/messages.ts";

/** The steps of each conversation's latest reply. It serves where local storage doesn't. */
const entries = new Map<string, { messageId: string; steps: NextStep[] }>();
const keyOf = (conversationId: string) => `qx:next-steps:${conversationId}`;

/** The steps that were made for exactly this message; an empty list is an answer too. */
export function cached(conversationId: string, messageId: string): NextStep[] | null {
  const entry = entries.get(conversationId);
  if (entry?.messageId === messageId) return entry.steps;
  const stored = fieldsOf(storage.recall(keyOf(conversationId)));
  if (stored.messageId !== messageId || !Array.isArray(stored.steps)) return null;
  const steps = recordsOf(stored.steps)
    .filter(({ title, prompt }) => textOf(title) && textOf(prompt))
    .map((step) => ({ ...step, detail: textOf(step.detail) }) as NextStep);
  entries.set(conversationId, { messageId, steps });
  return steps;
}

export function remember(conversationId: string, messageId: string, steps: NextStep[]): void {
  entries.set(conversationId, { messageId, steps });
  storage.remember(keyOf(conversationId), { messageId, steps });
}
