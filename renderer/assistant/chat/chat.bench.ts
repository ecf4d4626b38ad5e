import type { CDPSession, Page } from "playwright-core";
import type { ChatChunk, ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { workspaceAnswers } from "../../testing/answers.ts";
import { ScriptedBridge } from "../../testing/bridge.ts";
import { launchBrowser } from "../../testing/browser.ts";
import { builtPage } from "../../testing/built.ts";
import { frameTimes, smoothness } from "../../testing/frame-times.ts";
import { call, calls, message, summary, text } from "../testing/script.ts";

const SWITCHES = 50;

const REPLY = `I tightened the **opening scene** and moved the title to \`frame 12\`, so that the hook lands sooner.

- The first beat is now three seconds long
- The music comes in under the second line

Have a look at the timeline, and tell me whether the pace feels right.

`;

/** Each exchange is two messages and five tool lines. */
const conversation = (name: string, exchanges: number): ChatMessage[] =>
  Array.from({ length: exchanges }, (_, index) => [
    {
      ...message("user", text(`${name} prompt ${index}.`)),
      metadata: { createdAt: new Date().toISOString() },
    },
    message(
      "assistant",
      ...["read_file", "read_file", "edit_file", "write_file", "edit_file"].map((tool) =>
        call(tool, { path: `components/Scene${index}.tsx` }),
      ),
      text(REPLY),
    ),
  ]).flat();

/** A conversation of 200 messages and 500 tool lines: opening it, streaming into it, and leaving it again and again. */
export async function run(): Promise<void> {
  await using launched = await launchBrowser();
  const { browser, site } = launched;
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  const stored: Record<string, ChatMessage[]> = {
    short: conversation("short", 2),
    long: conversation("long", 100),
  };
  const answers = workspaceAnswers({
    "chat:conversations": () => Object.keys(stored).map((id) => summary(id)),
    "chat:loadMessages": (id) => stored[id]!,
    "chat:start": () => {},
  });
  const bridge = await ScriptedBridge.open(page, answers, "linux");
  await page.goto(site.add({ pages: builtPage() }));
  await page.getByText("short prompt 1.").waitFor();

  const { shown, complete } = await open(page, "long");
  console.log(
    `Opening: on screen after ${shown.toFixed(0)} ms (aim: 300 ms); with all earlier messages after ${complete.toFixed(0)} ms`,
  );

  await page.locator("#chat-composer").fill("Go on");
  await page.keyboard.press("Enter");
  const [[request] = []] = await bridge.received("chat:start");
  const times = await frameTimes(page, () => stream(page, request!.streamId));
  console.log(`Streaming: ${smoothness(times)}`);

  const session = await page.context().newCDPSession(page);
  const switchTimes = async (count: number) => {
    for (let index = 0; index < count; index++) await open(page, index % 2 ? "long" : "short");
  };
  // Code that runs often is compiled, which takes memory once.
  await switchTimes(6);
  const before = await memory(session);
  await switchTimes(SWITCHES);
  console.log(`Memory: ${before} before ${SWITCHES} switches, ${await memory(session)} after`);
}

/** Opens a conversation from the history. Returns when its last and its first message were drawn, in milliseconds after the click. */
const open = (page: Page, id: string) =>
  page.evaluate(async (id) => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    const find = async (selector: string, words = "") => {
      for (;;) {
        const found = [...document.querySelectorAll<HTMLElement>(selector)].find((element) =>
          element.textContent.includes(words),
        );
        await frame();
        if (found) return found;
      }
    };
    (await find("aside [aria-label=History]")).click();
    const row = await find("aside li button", `About ${id}`);
    const start = performance.now();
    row.click();
    await find("aside article", `${id} prompt`);
    const shown = performance.now() - start;
    await find("aside article:first-child", `${id} prompt 0.`);
    return { shown, complete: performance.now() - start };
  }, id);

/** Plays a reply of ten steps, with three chunks to each frame. */
function stream(page: Page, streamId: string): Promise<void> {
  const chunks = Array.from({ length: 10 }, (_, step): ChatChunk[] => [
    { type: "start-step" },
    { type: "text-start", id: "text" },
    ...REPLY.repeat(2)
      .match(/\S+\s*/g)!
      .map((delta) => ({ type: "text-delta", id: "text", delta })),
    { type: "text-end", id: "text" },
    ...calls("edit_file", { path: "components/Title.tsx" }, `call${step}`),
    { type: "tool-output-available", toolCallId: `call${step}`, output: {} },
  ]).flat();
  return page.evaluate(
    async ({ chunks, streamId }) => {
      const { scriptedPush } = globalThis as unknown as Record<
        string,
        (channel: string, payload: unknown) => void
      >;
      for (const [index, chunk] of chunks.entries()) {
        scriptedPush!(`chat:chunk:${streamId}`, chunk);
        if (index % 3 === 0) await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      }
      scriptedPush!(`chat:end:${streamId}`, null);
    },
    { chunks, streamId },
  );
}

async function memory(session: CDPSession): Promise<string> {
  for (let round = 0; round < 2; round++) await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  const { nodes } = await session.send("Memory.getDOMCounters");
  return `${(usedSize / 1e6).toFixed(1)} MB and ${nodes} nodes`;
}
