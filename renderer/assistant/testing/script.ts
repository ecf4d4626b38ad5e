/** Messages and chunks as the assistant's engine writes them. */
import type { ChatChunk, ChatMessage, ConversationSummary } from "../../../src/shared/assistant/chat.ts";
import type { Part } from "../conversation/messages.ts";

export const text = (text: string): Part => ({ type: "text", text });

export const message = (role: ChatMessage["role"], ...parts: Part[]): ChatMessage => ({
  id: crypto.randomUUID(),
  role,
  parts,
});

/** A tool call that has finished, unless `rest` says otherwise. */
export const call = (name: string, input: unknown, rest: Partial<Part> = {}): Part => ({
  type: `tool-${name}`,
  toolCallId: crypto.randomUUID(),
  state: "output-available",
  input,
  output: {},
  ...rest,
});

export const summary = (id: string, patch: Partial<ConversationSummary> = {}): ConversationSummary => ({
  id,
  title: `About ${id}`,
  video: null,
  model: null,
  createdAt: new Date().toISOString(),
  updatedAt: new Date().toISOString(),
  messageCount: 1,
  ...patch,
});

export const QUESTION = {
  question: "Who is it for?",
  context: "It sets the tone.",
  options: [
    { label: "Children", description: "Playful and slow" },
    { label: "Students", description: "" },
    { label: "Experts", description: "Dense and quick" },
  ],
};

export const says = (words: string): ChatChunk[] => [
  { type: "text-start", id: "text" },
  { type: "text-delta", id: "text", delta: words },
  { type: "text-end", id: "text" },
];

export const calls = (toolName: string, input: unknown, toolCallId: string): ChatChunk[] => [
  { type: "tool-input-available", toolCallId, toolName, input },
];

export const asks = (id = "question") => calls("ask_user", QUESTION, id);

export const asksToDelete = (id = "deletion"): ChatChunk[] => [
  ...calls("delete_file", { path: "notes.md", reason: "Nothing uses it." }, id),
  { type: "tool-approval-request", toolCallId: id, approvalId: id },
];

export const fails = (errorText: string): ChatChunk[] => [{ type: "error", errorText }];
