import type { ChatChunk, ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { openPage, workspaceAnswers, type OpenPageOptions } from "../../testing/index.ts";
import { summary } from "./script.ts";

/** Opens the editor, with these messages as the conversation "first", and waits until the chat can send. */
export async function openChat(messages: ChatMessage[] = [], options: OpenPageOptions = {}) {
  const page = await openPage({
    ...options,
    answers: workspaceAnswers({
      "chat:conversations": () => (messages.length > 0 ? [summary("first")] : []),
      "chat:loadMessages": () => messages,
      "chat:start": () => {},
      "chat:abort": () => {},
      ...options.answers,
    }),
  });
  const panel = page.getByRole("complementary", { name: "Assistant" });
  const composer = panel.getByRole("textbox", { name: "Message to the assistant" });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  if (messages.length > 0) await panel.getByRole("article").last().waitFor();
  await panel.getByRole("button", { name: "Generation settings" }).waitFor();

  let turns = 0;
  return {
    page,
    panel,
    composer,
    button,
    async send(prompt: string) {
      await composer.fill(prompt);
      await composer.press("Enter");
    },
    /** Waits for the page's next turn, which the test then plays. */
    async nextTurn() {
      const [request] = (await page.bridge.received("chat:start", ++turns))[turns - 1]!;
      const write = async (...chunks: ChatChunk[]) => {
        for (const chunk of chunks) await page.bridge.push(`chat:chunk:${request.streamId}`, chunk);
      };
      const end = async (...chunks: ChatChunk[]) => {
        await write(...chunks, { type: "finish", messageMetadata: { unfinished: false } });
        await page.bridge.push(`chat:end:${request.streamId}`, null);
      };
      return { request, write, end };
    },
  };
}
