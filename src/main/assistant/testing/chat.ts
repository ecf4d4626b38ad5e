import type { ChatChunk, ChatMessage, ChatStartRequest } from "../../../shared/assistant/chat.ts";
import type { Plan } from "../../../shared/assistant/plans.ts";
import type { Workspace } from "../../workspace/index.ts";
import { startChat } from "../turn/chats.ts";

export const userSays = (text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id: crypto.randomUUID(),
  role: "user",
  parts: [{ type: "text", text }],
  ...rest,
});

/** Starts a turn of the conversation "chat" about the video "demo", and collects what its page would receive. */
export function startTurn(
  workspace: Workspace,
  messages: ChatMessage[],
  rest: Partial<ChatStartRequest> = {},
  signal = new AbortController().signal,
) {
  const streamId = crypto.randomUUID();
  const end = Promise.withResolvers<{ error: string | null; saved: ChatMessage[] }>();
  const turn = {
    streamId,
    chunks: [] as ChatChunk[],
    plans: [] as Plan[],
    changed: [] as string[],
    ended: end.promise,
  };
  const focus = { video: "demo", view: "brief", studio: null, component: null };
  startChat(
    workspace,
    { streamId, conversationId: "chat", messages, tier: "fast", ...focus, ...rest },
    {
      chunk: (chunk) => turn.chunks.push(chunk),
      planChanged: (plan) => turn.plans.push(plan),
      filesChanged: (paths) => turn.changed.push(...paths),
      end: (error) => end.resolve({ error, saved: workspace.db.loadMessages("chat") }),
      signal,
    },
  );
  return turn;
}

/** A whole turn, with the conversation as it was stored at its end. */
export async function runTurn(...args: Parameters<typeof startTurn>) {
  const turn = startTurn(...args);
  return { ...turn, ...(await turn.ended) };
}
