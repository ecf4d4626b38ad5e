/** One streamed step of the assistant's model. */
import { eventStream, USAGE } from "../gateway/wire.ts";

export interface ToolCall {
  toolName: string;
  input: unknown;
}

/** A text, reasoning, or a tool call. */
export type ReplyPart = string | { reasoning: string } | ToolCall;

export const toolCall = (toolName: string, input: unknown = {}): ToolCall => ({ toolName, input });

/** About as long as a model's tokens come. */
const DELTA_CHARS = 16;

/** The step's events in the gateway's form, its finish last. */
export function replyEvents(...parts: ReplyPart[]): object[] {
  const reason = parts.some((part) => typeof part === "object" && "toolName" in part) ? "tool-calls" : "stop";
  return [
    ...parts.flatMap(eventsOf),
    { type: "finish", finishReason: { unified: reason, raw: reason }, usage: USAGE },
  ];
}

/** A scripted answer for `scriptTurn`. */
export const reply =
  (...parts: ReplyPart[]) =>
  (): Response =>
    eventStream(...replyEvents(...parts));

function eventsOf(part: ReplyPart): object[] {
  const id = crypto.randomUUID();
  const streamed = (kind: string, text: string, start = {}) => [
    { type: `${kind}-start`, id, ...start },
    ...(text.match(new RegExp(`.{1,${DELTA_CHARS}}`, "gsu")) ?? []).map((delta) => ({
      type: `${kind}-delta`,
      id,
      delta,
    })),
    { type: `${kind}-end`, id },
  ];
  if (typeof part === "string") return streamed("text", part);
  if ("reasoning" in part) return streamed("reasoning", part.reasoning);
  const { toolName } = part;
  const input = JSON.stringify(part.input);
  return [
    ...streamed("tool-input", input, { toolName }),
    { type: "tool-call", toolCallId: id, toolName, input },
  ];
}
