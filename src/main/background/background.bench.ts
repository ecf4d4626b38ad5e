import fs from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { resolveBackground, type BackgroundEffect } from "../../shared/background.ts";
import { runFfmpeg } from "../render/ffmpeg/index.ts";
import { cacheRoot, compositeKey, compositePath } from "./cache.ts";
import { renderComposite, renderOriginal } from "./engine/clips.ts";
import { requireFrame } from "./engine/frames.ts";
import type { BackgroundJob } from "./engine/job.ts";
import { ensureMatte } from "./engine/mattes.ts";
import { WorkerPool } from "./pixels/pool.ts";
import { writeEmptyRoom, writeFigureFootage, type FigureFootage } from "./testing/figure.ts";
import { openBackgroundSite, type BackgroundSite } from "./testing/site.ts";
import { probeVideo } from "./video-io/index.ts";

const HD = { width: 1920, height: 1080 };
const SMALL = { width: 256, height: 144 };
const BLUR = resolveBackground({ mode: "blur" })!;

/** The same steps, one frame at a time, on one worker. */
class PlainPool extends WorkerPool {
  override get depth(): number {
    return 0;
  }
}

/** Speed, the main thread's stalls, cancelling and memory, with the tiny portrait network. */
export async function run(): Promise<void> {
  const othersWorkers = workerCount(); // Earlier benchmarks ran in this process.
  await using site = await openBackgroundSite();
  await speed(site);
  await stalls(site);
  await cancelling(site);
  await memory(site);
  await site.engine.shutdown();
  const [workers, browsers] = [workerCount() - othersWorkers, site.browserProcesses().length];
  console.log(`After closing: ${workers} workers, ${browsers} browser processes`);
}

const workerCount = () => (process.report.getReport() as { workers: unknown[] }).workers.length;

async function figureJob(site: BackgroundSite, src: string, footage: FigureFootage): Promise<BackgroundJob> {
  // The figure is back where it began after four seconds, and repeating them costs nothing.
  const { seconds = 4 } = footage;
  const walk = site.file(`once-${src}`);
  await writeFigureFootage(walk, { ...footage, seconds: Math.min(4, seconds) });
  const repeats = String(Math.ceil(seconds / 4) - 1);
  await runFfmpeg({ args: ["-stream_loop", repeats, "-i", walk, "-c", "copy", site.file(src)] });
  const info = await probeVideo(site.file(src));
  return { root: site.root, src, info, effect: BLUR, signal: new AbortController().signal, onProgress() {} };
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Also says the most that the thread computed in one go: on a busy machine it mostly waits for a processor. */
async function longestStall(work: () => Promise<unknown>): Promise<string> {
  const now = () => {
    const { user, system } = process.threadCpuUsage();
    return { clock: performance.now(), computed: (user + system) / 1000 };
  };
  let [last, stall, computed] = [now(), 0, 0];
  const timer = setInterval(() => {
    const tick = now();
    stall = Math.max(stall, tick.clock - last.clock);
    computed = Math.max(computed, tick.computed - last.computed);
    last = tick;
  }, 2);
  await work().finally(() => clearInterval(timer));
  return `${stall.toFixed(0)} ms (computing: ${computed.toFixed(0)} ms)`;
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
const rate = (milliseconds: number) => `${(1000 / milliseconds).toFixed(1)} frames a second`;

/** Milliseconds a frame, once the model and the workers run. */
async function costs({ engine, backgrounds, root }: BackgroundSite, job: BackgroundJob) {
  await backgrounds.still(root, job.src, BLUR, 0);
  const matting = await timed(() => ensureMatte(engine, job));
  const compositing = await timed(() => renderComposite(engine, job, compositePath(root, "bench")));
  return { matting: matting / job.info.frames, compositing: compositing / job.info.frames };
}

async function speed(site: BackgroundSite): Promise<void> {
  const job = await figureJob(site, "long.mp4", { ...HD, seconds: 20, sound: true });
  let ours = { matting: 0, compositing: 0 };
  const stall = await longestStall(async () => (ours = await costs(site, job)));
  console.log(`Matting: ${rate(ours.matting)}\nCompositing: ${rate(ours.compositing)}`);

  const trips: number[] = [];
  await site.engine.withModel(job, async ({ size, infer }) => {
    const frame = await requireFrame(job, 0, size);
    while (trips.length < 21) trips.push(await timed(() => infer(frame)));
  });
  console.log(`A frame's way to the page and back: ${median(trips).toFixed(0)} ms`);
  const range = { start: 0, count: 90 };
  const encoding = await timed(() => renderOriginal(job, compositePath(site.root, "original"), range));
  console.log(`The decoder and the encoder alone: ${rate(encoding / range.count)}`);

  await using plainSite = await openBackgroundSite({ createPool: () => new PlainPool(1) });
  const plain = await costs(
    plainSite,
    await figureJob(plainSite, "short.mp4", { ...HD, seconds: 1.5, sound: true }),
  );
  console.log(`The plain way: matting ${rate(plain.matting)}, compositing ${rate(plain.compositing)}`);
  const ratio = (plain.matting + plain.compositing) / (ours.matting + ours.compositing);
  console.log(`background: ${ratio.toFixed(2)} times the plain way`);
  console.log(`Longest stall during a composite: ${stall}`);
}

async function stalls(site: BackgroundSite): Promise<void> {
  const { backgrounds, root } = site;
  await figureJob(site, "walk.mp4", { ...HD, seconds: 2, fps: 20 });
  const plate = await longestStall(() => backgrounds.plateFromFootage(root, "bench", "walk.mp4"));
  console.log(`Longest stall during a plate: ${plate}`);

  const size = { width: 3840, height: 2160 };
  await figureJob(site, "4k.mp4", { ...size, seconds: 1, fps: 2 });
  await sharp({ create: { ...size, channels: 3, background: "#468" } }).toFile(site.file("4k.jpg"));
  const effect: BackgroundEffect = { mode: "replace", image: "4k.jpg", look: { depth: 100 } };
  const picture = await longestStall(() => backgrounds.still(root, "4k.mp4", resolveBackground(effect)!, 0));
  console.log(`Longest stall during a still with a prepared 4K picture: ${picture}`);
}

async function cancelling({ backgrounds, root, engine }: BackgroundSite): Promise<void> {
  const times: string[] = [];
  for (const phase of ["Putting you in front", "Finding you", "Starting the matting model"]) {
    if (phase === "Finding you") fs.rmSync(cacheRoot(root), { recursive: true });
    if (phase.startsWith("Starting")) await engine.shutdown();
    let failure: unknown;
    const ended = backgrounds.ensureComposite(root, "long.mp4", BLUR).then(
      () => (failure = new Error(`The job ended before "${phase}".`)),
      (error) => (failure = error),
    );
    do {
      if (failure) throw failure;
      await wait(100);
    } while (!backgrounds.statusOf(root, "long.mp4", BLUR)?.message?.startsWith(phase));
    backgrounds.queue.cancel(compositeKey(root, "long.mp4", BLUR));
    times.push(`"${phase}" ${(await timed(() => ended)).toFixed(0)} ms`);
  }
  console.log(`Cancelling during ${times.join(", ")}`);
}

/**
 * The plate network takes small footage at its own size, which keeps this short. Keeping one frame or matte of each
 * would still add 250 MB or more between the two figures.
 */
async function memory(site: BackgroundSite): Promise<void> {
  const job = await figureJob(site, "small.mp4", { ...SMALL, seconds: 100 });
  await writeEmptyRoom(site.file("room.png"), SMALL);
  const effect = resolveBackground({ mode: "blur", matte: { model: "bgmv2", plate: "room.png" } })!;
  const samples: { frame: number; app: number; page: number }[] = [];
  const onProgress = ({ fraction }: { fraction: number }) => {
    const frame = Math.round(fraction * job.info.frames);
    if (frame % 40 !== 0 || ![600, 3000].some((end) => frame > end - 200 && frame <= end)) return;
    const page = site.browserProcesses().reduce((sum, { bytes }) => sum + bytes, 0);
    samples.push({ frame, app: process.memoryUsage.rss(), page });
  };
  await ensureMatte(site.engine, { ...job, effect, onProgress });
  for (const part of ["app", "page"] as const) {
    // Garbage comes and goes, so each figure is the median of the 200 frames before.
    const at = (end: number) =>
      median(
        samples.filter(({ frame }) => frame > end - 200 && frame <= end).map((sample) => sample[part] / 1e6),
      );
    const name = part === "app" ? "process" : "page";
    console.log(
      `Memory of the ${name}: ${at(600).toFixed(0)} MB at frame 600, ${at(3000).toFixed(0)} MB at 3,000`,
    );
  }
}
