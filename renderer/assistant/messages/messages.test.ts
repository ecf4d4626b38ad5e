import { expect, test } from "vitest";
import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { video } from "../../testing/index.ts";
import { openChat } from "../testing/open-chat.ts";
import { call, calls, message, says, text } from "../testing/script.ts";

test("the model's Markdown loads nothing and runs nothing; the user's words stay as typed", async () => {
  const typed = "**not bold**\n\n    indented";
  const { page, panel, send, nextTurn } = await openChat([], { answers: { "app:openExternal": () => {} } });
  const outside: string[] = [];
  page.on("request", (request) => request.url().includes("example.com") && outside.push(request.url()));
  await send(typed);
  const turn = await nextTurn();
  await turn.write({ type: "text-start", id: "t" }, { type: "text-delta", id: "t", delta: "Half **bo" });
  const reply = panel.getByRole("article", { name: "Assistant's message" });
  await reply.locator("strong", { hasText: "bo" }).waitFor();
  const rest = `ld**\n\n![A chart](https://example.com/a.png?secret) [mail](mailto:a@example.com) [plain](http://example.com) [script](javascript:alert(1))\n\n<img src="https://example.com/b.png" onerror="alert(1)">\n\nThe end`;
  await turn.end({ type: "text-delta", id: "t", delta: rest }, { type: "text-end", id: "t" });
  await reply.getByText("The end").waitFor();

  expect(await reply.getByRole("link").allTextContents()).toEqual(["A chart", "mail"]);
  expect(await reply.locator("img, [href], [src]").count()).toBe(0);
  await reply.getByRole("link", { name: "A chart" }).press("Enter");
  expect(await page.bridge.received("app:openExternal")).toEqual([["https://example.com/a.png?secret"]]);
  expect(outside).toEqual([]);
  expect(await panel.getByText("**not bold**").innerText()).toBe(typed);
});

test("a turn shows what it is at, and nothing goes on turning once it is stopped", async () => {
  const { page, panel, button, send, nextTurn } = await openChat();
  await send("Go");
  const turn = await nextTurn();
  await turn.write({
    type: "data-procedures",
    data: { titles: ["Build the video", "", "Write the script"] },
  });
  await panel.getByText("Following procedures Build the video, Write the script").waitFor();
  await panel.getByText("Thinking…").waitFor();
  await turn.write({ type: "reasoning-start", id: "r" });
  await panel.getByText("Thinking", { exact: true }).waitFor();
  await turn.write({ type: "reasoning-end", id: "r" });
  await panel.getByText(/Thought for \d+s/).waitFor();
  await panel.getByText("Working…").waitFor();
  await turn.write(...calls("edit_file", { path: "videos/trip/brief.md" }, "edit"), {
    type: "tool-input-start",
    toolCallId: "ask",
    toolName: "ask_user",
  });
  await panel.getByText("Editing videos/trip/brief.md").waitFor();
  await panel.getByText("Preparing a question…").waitFor();
  expect(await panel.getByText("Working…").count()).toBe(0);

  await button("Stop").click();
  expect(await page.bridge.received("chat:abort")).toEqual([[turn.request.streamId]]);
  await expect.poll(() => panel.getByText("Stopped before it finished.").count()).toBe(2);
  await send("Go on");
  expect((await nextTurn()).request.messages[1]!.parts[2]).toMatchObject({ state: "input-available" });
  expect(await panel.getByRole("log").getByRole("status").count()).toBe(0);
});

test("finished calls lead to what they made, and damaged parts cost nothing else", async () => {
  const damaged = [
    null,
    { type: "text", text: 7 },
    { type: "newer" },
    { type: "data-procedures", data: 3 },
    call("ask_user", { question: "Odd?", options: 3 }, { output: null }),
  ];
  const { page, panel, button } = await openChat(
    [
      { id: "broken", role: "user" } as ChatMessage,
      message(
        "assistant",
        ...(damaged as never[]),
        { type: "reasoning", text: "Never shown" },
        call("constructor", "arguments"),
        call("write_file", { path: "assets/a.md" }, { output: { error: "The disk is full." } }),
        call("edit_file", { path: "components/Title.tsx" }),
        call("update_brief", { video: "other" }),
        call("write_file", { path: "videos/gone/brief.md" }),
        call("render_still", { video: "trip" }, { output: { path: "still.png", frame: 42 } }),
        text("The end"),
      ),
    ],
    { answers: { "videos:list": () => [video("trip"), video("other")] } },
  );
  for (const words of ["Thought", "constructor", "Wrote assets/a.md", "The disk is full.", "The end"]) {
    await panel.getByText(words, { exact: true }).waitFor();
  }
  expect(await panel.getByRole("log").getByRole("button").count()).toBe(5); // four links, and the message's "Edit"

  await panel.getByTitle("Open Title.tsx in Components").click();
  await page.getByText("Approve the brief to unlock").waitFor();
  await panel.getByTitle("Open the still").click();
  await page.getByRole("dialog", { name: "Frame 42" }).getByText("still.png").waitFor();
  await button("Close").click();
  await button("Done Wrote videos/gone/brief.md").click();
  await page.getByText("No video named gone.").waitFor();
  await panel.getByTitle("Open the brief tab").first().click();
  await panel.getByPlaceholder("Ask about “other”…").waitFor();
});

test("a part that throws while it is drawn costs that part alone", async () => {
  const { page, panel, send, nextTurn } = await openChat([], {
    answers: { "chat:toolDecisions": () => ({ concept: { status: "unheard of" as never, at: "" } }) },
  });
  page.removeAllListeners("pageerror");
  await send("Go");
  const output = { video: "trip", path: "a.png", concept: "Mist." };
  const turn = await nextTurn();
  await turn.end(
    ...calls("generate_concept_image", {}, "concept"),
    { type: "tool-output-available", toolCallId: "concept", output },
    ...says("The end"),
  );
  await panel.getByText("This part can't be shown.").waitFor();
  await panel.getByText("The end").waitFor();
});
