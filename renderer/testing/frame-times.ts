import type { CDPSession, Page } from "playwright-core";

/** Something that a thread did, in microseconds. */
interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  ts: number;
  dur?: number;
  /** Of `dur`, the time on the processor. */
  tdur?: number;
  args: { name?: string };
}

/** Milliseconds. When the main thread works longer for a frame, it may come late. */
const SMOOTH_MS = 10;
const CATEGORIES = ["devtools.timeline", "disabled-by-default-devtools.timeline"];
/** From a page that is laid out to pixels. */
const PAINTING = new Set(["PrePaint", "Paint", "Layerize", "Commit"]);

/**
 * How long the page's main thread worked for each display frame while something ran, in milliseconds: scripts, styles
 * and layout, painting apart. It is time on the processor, so that a busy computer doesn't count against the page.
 */
export async function frameTimes(page: Page, run: () => Promise<unknown>): Promise<number[]> {
  const session = await page.context().newCDPSession(page);
  const events = mainThreadOf(await trace(session, run));
  await session.detach();

  const ends = events.filter(({ name }) => name === "BeginCommitCompositorFrame").map(({ ts }) => ts);
  const frames = ends.map(() => 0);
  let frame = 0;
  let paintedUntil = 0;
  for (const { name, ts, dur = 0, tdur = 0 } of events) {
    if (name === "RunTask") {
      while (frame < ends.length && ends[frame]! < ts) frame++;
      frames[frame]! += tdur / 1000;
    } else if (PAINTING.has(name) && ts >= paintedUntil) {
      frames[frame]! -= tdur / 1000;
      paintedUntil = ts + dur;
    }
  }
  return frames.slice(0, ends.length);
}

/** Resolves once the page has drawn its next display frame. */
export const nextFrame = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));

/** Returns the value that so great a share of them keeps to, 0.5 for the median. */
export const percentile = (values: number[], share: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!;

/** Sums up frame times for a benchmark's line. */
export function smoothness(times: number[]): string {
  const smooth = Math.floor((100 * times.filter((time) => time < SMOOTH_MS).length) / times.length);
  const [half, most] = [0.5, 0.95].map((share) => percentile(times, share).toFixed(1));
  return `${smooth} of 100 frames under ${SMOOTH_MS} ms; half take ${half} ms, 95 of 100 ${most} ms`;
}

async function trace(session: CDPSession, run: () => Promise<unknown>): Promise<TraceEvent[]> {
  const events: TraceEvent[] = [];
  session.on("Tracing.dataCollected", ({ value }) => events.push(...(value as unknown as TraceEvent[])));
  const complete = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  await session.send("Tracing.start", {
    transferMode: "ReportEvents",
    traceConfig: { includedCategories: CATEGORIES },
  });
  await run();
  await session.send("Tracing.end");
  await complete;
  return events;
}

/** Of the pages that were open, the one that drew. Its events come in order, a task before what it did. */
function mainThreadOf(events: TraceEvent[]): TraceEvent[] {
  const threads = events.filter(({ name, args }) => name === "thread_name" && args.name === "CrRendererMain");
  const busiest = threads
    .map(({ pid, tid }) => events.filter((event) => event.pid === pid && event.tid === tid))
    .reduce((most, own) => (own.length > most.length ? own : most), []);
  return busiest.sort((a, b) => a.ts - b.ts || (b.dur ?? 0) - (a.dur ?? 0));
}
