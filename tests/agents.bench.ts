import { execFile } from "node:child_process";
import path from "node:path";
import { promisify } from "node:util";
import { connectToBridge } from "../src/main/bridge/testing/client.ts";
import { ffmpegPath, ffprobePath } from "../src/main/render/ffmpeg/index.ts";
import { Workspace } from "../src/main/workspace/index.ts";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";

const execute = promisify(execFile);

/** The command bridge of the whole app, as an agent sees it over the socket. */
export async function run(): Promise<void> {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const root = app.folder("Films");
  const workspace = Workspace.init(root);
  for (let index = 0; index < 20; index++)
    workspace.createVideo({ title: "Film", description: "One of twenty" });
  const manifest = JSON.parse(workspace.readText("videos/film/video.json"));
  const component = "../../components/TitleCard.tsx";
  manifest.tracks[0].clips = [
    { id: "title", title: "Title", type: "component", component, durationInFrames: 9000 },
  ];
  workspace.writeText("videos/film/video.json", JSON.stringify(manifest));
  workspace.close();
  const footage = "assets/video/bars.mp4";
  await execute(ffmpegPath(), ["-f", "lavfi", "-i", "testsrc=d=2", path.join(root, footage)]);
  using agent = await connectToBridge(app.userData, root);

  const probeArgs = ["-v", "error", "-of", "json", "-show_format", "-show_streams", path.join(root, footage)];
  const bare = await median(() => execute(ffprobePath(), probeArgs));
  const probe = await median(() => agent.run("media.probe", { path: footage }));
  console.log(
    `media.probe: ${probe.toFixed(0)} ms, ${(probe / bare).toFixed(2)} times a bare ffprobe (aim: 1.5)`,
  );
  const status = async () => (await median(() => agent.run("status"))).toFixed(1);
  console.log(`status with 20 videos: ${await status()} ms (aim: 50)`);

  // Each of these builds a tool set, and is then refused for naming no check.
  const megabytesAfter = async (requests: number) => {
    for (let sent = 0; sent < requests; sent += 100) {
      using client = await connectToBridge(app.userData, root);
      for (let index = 0; index < 100; index++) await client.ask("media.analyze", { path: footage });
    }
    return Number((await execute("ps", ["-o", "rss=", "-p", String(agent.info.pid)])).stdout) / 1024;
  };
  const [early, late] = [await megabytesAfter(1000), await megabytesAfter(9000)];
  console.log(
    `memory after 1,000 requests: ${early.toFixed(0)} MB; after 10,000: ${late.toFixed(0)} MB, ${(late / early).toFixed(2)} times (aim: 1.1)`,
  );

  const { id } = await agent.run("export", { video: "film" });
  for (let job = await agent.run("jobs", { id }); job.progress === 0; job = await agent.run("jobs", { id })) {
    if (job.state !== "running") throw new Error(job.message);
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  console.log(`status during an export: ${await status()} ms (aim: 100)`);
  await agent.run("jobs", { id, action: "cancel" });
}

/** Milliseconds. */
async function median(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 21; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[10]!;
}
