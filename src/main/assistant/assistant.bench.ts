import fs from "node:fs";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import v8 from "node:v8";
import vm from "node:vm";
import sharp from "sharp";
import { replyEvents } from "../../../local-service/assistant/replies.ts";
import { reply, startLocalService, toolCall, type LocalService } from "../../../local-service/index.ts";
import type { ChatMessage } from "../../shared/assistant/chat.ts";
import { signIn } from "../service/testing/sign-in.ts";
import { recordBaseline } from "./reviews/recording.ts";
import { listReviews } from "./reviews/reviews.ts";
import { keepReview } from "./reviews/undo.ts";
import { runTurn, userSays } from "./testing/chat.ts";
import { demoWorkspace, type DemoWorkspace } from "./testing/workspace.ts";

/** A message that names a procedure needs no classifier. */
const ask = () => userSays("Go on", { metadata: { procedure: "build-video" } });
const codeOf = (lines: number) =>
  Array.from({ length: lines }, (_, n) => `const line${n} = "some thirty-odd characters of text";\n`).join(
    "",
  );

/** The local service answers in this same process, so its work is part of every figure. */
export async function run(): Promise<void> {
  await using service = await startLocalService();
  using workspace = demoWorkspace("video");
  process.env.OSTREL_SERVICE_URL = service.url;
  await signIn(service, fs.mkdtempSync(workspace.file(".user-")));
  for (let video = 1; video < 20; video++)
    workspace.createVideo({ title: `Video ${video}`, description: "More" });

  await firstRequest(service, workspace);
  await streamedFile(service, workspace);
  await manyReviews(workspace);
  await memory(service, workspace);
  delete process.env.OSTREL_SERVICE_URL;
}

async function firstRequest(service: LocalService, workspace: DemoWorkspace): Promise<void> {
  const history = Array.from({ length: 100 }, (_, turn): ChatMessage[] => {
    const read = {
      type: "tool-read_file",
      toolCallId: `c${turn}`,
      state: "output-available",
      input: { path: "a" },
    };
    const parts = [
      { ...read, output: { content: codeOf(100) } },
      { type: "step-start" },
      { type: "text", text: "Done. ".repeat(80) },
    ];
    return [userSays("Change it"), { id: `reply-${turn}`, role: "assistant", parts }];
  }).flat();
  const times: number[] = [];
  for (let round = 0; round < 8; round++) {
    const start = performance.now();
    service.scriptTurn(() => (times.push(performance.now() - start), reply("Done.")()));
    await runTurn(workspace, [...history, ask()]);
  }
  const [first, ...later] = times.map(Math.round);
  const median = later.toSorted((a, b) => a - b)[3];
  console.log(
    `to the first request, with 200 messages and 20 videos: ${median} ms (aim: 100); ${first} ms with loading`,
  );
}

async function longestStall(what: string, work: () => Promise<unknown>): Promise<void> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await wait(5);
  await work();
  await wait(5);
  delay.disable();
  console.log(`longest stall while ${what}: ${Math.round(delay.max / 1e6)} ms (aim: 50)`);
}

async function streamedFile(service: LocalService, workspace: DemoWorkspace): Promise<void> {
  for (const [how, eventsAtOnce] of [
    ["streams in", 10],
    ["arrives in one burst", Infinity],
  ] as const) {
    const write = toolCall("write_file", { path: `${how}.ts`, content: codeOf(2000).slice(0, 100_000) });
    const events = replyEvents(write).map((event) => `data: ${JSON.stringify(event)}\n\n`);
    const body = new ReadableStream({
      async pull(output) {
        await wait(2);
        output.enqueue(Buffer.from(events.splice(0, eventsAtOnce).join("")));
        if (events.length === 0) output.close();
      },
    });
    service.scriptTurn(() => new Response(body), reply("Done."));
    await longestStall(`a file of 100 KB ${how}`, () => runTurn(workspace, [ask()]));
    if (!workspace.has(`${how}.ts`)) throw new Error("The file wasn't written.");
  }
}

async function manyReviews(workspace: DemoWorkspace): Promise<void> {
  for (let file = 0; file < 200; file++) {
    workspace.put(`notes/${file}.ts`, codeOf(400));
    recordBaseline(workspace, `notes/${file}.ts`, "chat");
    workspace.put(`notes/${file}.ts`, codeOf(400).replaceAll("0 =", `0_${file} =`));
  }
  await longestStall("200 reviews are listed", () => listReviews(workspace));
  keepReview(workspace);
}

async function memory(service: LocalService, workspace: DemoWorkspace): Promise<void> {
  const noise = { type: "gaussian" as const, mean: 128, sigma: 12 };
  await sharp({ create: { width: 640, height: 360, channels: 3, background: "grey", noise } }).toFile(
    workspace.file("assets/a.png"),
  );
  v8.setFlagsFromString("--expose-gc");
  const collect: () => void = vm.runInNewContext("gc");

  async function heldAfter(turns: number): Promise<string> {
    for (let turn = 0; turn < turns; turn++) {
      service.scriptTurn(
        ...Array(39).fill(reply(toolCall("view_image", { path: "assets/a.png" }))),
        reply("Done."),
      );
      await runTurn(workspace, [ask()]);
    }
    service.requests.length = 0;
    for (let round = 0; round < 3; round++) await wait(50).then(() => collect());
    const { heapUsed, external } = process.memoryUsage();
    return `${((heapUsed + external) / 2 ** 20).toFixed(1)} MB`;
  }
  console.log(
    `memory before and after ten turns of 40 steps with pictures: ${await heldAfter(1)}, ${await heldAfter(10)}`,
  );
}
