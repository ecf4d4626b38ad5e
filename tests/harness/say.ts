import type { Page } from "playwright-core";
import type { ChatMessage } from "../../src/shared/assistant/chat.ts";

/** Sends a message of the conversation "chat" about a video, and returns the stored reply when its turn has ended. */
export const say = (page: Page, text: string, video: string) =>
  page.evaluate(
    async ([text, video]): Promise<ChatMessage> => {
      const { chat } = window.api;
      const streamId = crypto.randomUUID();
      const messages = await chat.loadMessages("chat");
      messages.push({ id: streamId, role: "user", parts: [{ type: "text", text: text! }] });
      const ended = new Promise((resolve) => chat.onEnd(streamId, resolve));
      const focus = { video: video!, view: "brief", studio: null, component: null };
      await chat.start({ streamId, conversationId: "chat", messages, tier: "fast", ...focus });
      await ended;
      return (await chat.loadMessages("chat")).at(-1)!;
    },
    [text, video],
  );
