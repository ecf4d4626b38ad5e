import { fork } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { eventStream } from "../../../local-service/gateway/wire.ts";
import { startLocalService } from "../../../local-service/index.ts";
import { mediaOperationSchema } from "../../shared/media/edit-requests.ts";
import { VIDEO_MODELS } from "../../shared/media/video-models.ts";
import { AAC_ARGS, H264_ARGS, runFfmpeg } from "../render/ffmpeg/index.ts";
import { gatewayProvider } from "../service/index.ts";
import { signIn } from "../service/testing/sign-in.ts";
import { Workspace } from "../workspace/index.ts";
import { InputSender } from "./clips/uploads.ts";
import { generateMedia, runMediaOperation } from "./index.ts";
import { clip } from "./testing/board.ts";

const MB = 1024 * 1024;
const EMAIL = "ada@example.com";

/** Prints what an edit costs beyond ffmpeg's own run, and what large uploads and answers cost the process. */
export async function run(): Promise<void> {
  await using folder = await fs.promises.mkdtempDisposable(path.join(os.tmpdir(), "ostrel-bench-"));
  const workspace = Workspace.init(path.join(folder.path, "workspace"));
  // In a process of its own, so that its memory and time don't count.
  const service = fork(import.meta.filename);
  try {
    const [{ url, code }] = await once(service, "message");
    process.env.OSTREL_SERVICE_URL = url;
    await signIn({ accounts: { sendCode: () => code } }, folder.path);
    await trim(workspace.root);
    await upload(path.join(workspace.root, "assets/source.mp4"));
    await receiveClip(workspace);
  } finally {
    delete process.env.OSTREL_SERVICE_URL;
    service.kill();
    workspace.close();
  }
}

async function trim(root: string): Promise<void> {
  const input = "assets/source.mp4";
  await runFfmpeg({
    args: ["-filter_complex", "testsrc2=s=640x360:d=3;sine=d=3", "-preset", "ultrafast", input],
    cwd: root,
  });
  const op = mediaOperationSchema.parse({ operation: "trim", input, start: 1 });
  const args = [
    "-y",
    "-ss",
    "1",
    "-i",
    input,
    ...H264_ARGS,
    ...AAC_ARGS,
    "-movflags",
    "+faststart",
    "bare.mp4",
  ];
  const [ours, bare] = [
    await fastest(() => runMediaOperation({ root, op })),
    await fastest(() => runFfmpeg({ args, cwd: root })),
  ];
  console.log(`a trim: ${ours} ms, ffmpeg alone ${bare} ms (aim: under 500 ms more)`);
}

async function fastest(work: () => Promise<unknown>): Promise<number> {
  let best = Infinity;
  for (let round = 0; round < 3; round += 1) {
    const start = performance.now();
    await work();
    best = Math.min(best, performance.now() - start);
  }
  return Math.round(best);
}

/** Uploads footage that is made as long as a large one. */
async function upload(file: string): Promise<void> {
  fs.truncateSync(file, 500 * MB);
  const before = process.memoryUsage.rss();
  let peak = before;
  using _sampling = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 5);
  await new InputSender(VIDEO_MODELS[0]!).send({ file, kind: "video", label: "large" });
  console.log(`memory while 500 MB upload: ${Math.round((peak - before) / MB)} MB more (aim: under 100 MB)`);
}

async function receiveClip(workspace: Workspace): Promise<void> {
  const { slug } = workspace.createVideo({ title: "Bench", description: "One clip" });
  workspace.saveStoryboard(slug, { scenes: [], media: [clip("a")] });
  await gatewayProvider(); // Loading the client is no part of it.
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await generateMedia({ workspace, slug, assetId: "a" });
  delays.disable();
  console.log(`longest stall while a 50 MB clip arrives: ${Math.round(delays.max / 1e6)} ms`);
}

if (import.meta.main) {
  const sink = createServer((request, response) => request.resume().on("end", () => response.end())).listen(
    0,
    "127.0.0.1",
  );
  await once(sink, "listening");
  const uploadUrl = `http://127.0.0.1:${(sink.address() as AddressInfo).port}`;
  const service = await startLocalService();
  service.script("POST /api/v1/uploads/video-input", () =>
    Response.json({ mode: "storage", uploadUrl, readUrl: uploadUrl }),
  );
  const video = { type: "base64", data: randomBytes(50 * MB).toString("base64"), mediaType: "video/mp4" };
  service.script("POST /api/v1/gateway/video-model", () => eventStream({ type: "result", videos: [video] }));
  process.send!({ url: service.url, code: service.accounts.sendCode(EMAIL) });
  process.on("disconnect", () => process.exit());
}
