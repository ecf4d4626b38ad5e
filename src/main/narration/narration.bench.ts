import { cancelFinish, finishNarration } from "./finish/finish.ts";
import { previewCleanup } from "./finish/preview.ts";
import { commitTake } from "./takes/commit.ts";
import { appendTake, appendTakePcm, beginTake, finishTake } from "./takes/open-takes.ts";
import { Booth, RATE, spoken, type Speech } from "./testing/booth.ts";

/** Prints what long takes cost in memory and time. */
export async function run(): Promise<void> {
  await recordHalfAnHour();

  using short = new Booth();
  await short.commit(speechOf(30));
  await measure("preview of a 30 s section (aim: under 1.5 s)", () =>
    previewCleanup(...short.video, "one", {}),
  );

  using long = new Booth();
  const speech = speechOf(600);
  const removed = Array.from({ length: 200 }, (_, cut) => 3 + 7 * cut);
  await long.keep(speech, "one", { removed });
  await measure("commit of a 10-minute take with 200 cuts", () => commitTake(...long.video, "one"));

  await long.commit(speech);
  const cancelled = finishNarration(...long.video).catch(() => undefined);
  await new Promise((resolve) => setTimeout(resolve, 500));
  cancelFinish(...long.video);
  await measure("cancelling a finish (aim: under 1 s)", () => cancelled);
  await measure("finish of ten minutes (aim: under 40 s)", () => finishNarration(...long.video));
}

/** Each second arrives in buffers of its own, as it does from a page. */
async function recordHalfAnHour(): Promise<void> {
  using booth = new Booth();
  const before = process.memoryUsage.rss();
  let peak = before;
  const { takeId } = beginTake(...booth.video, "one", { sampleRate: 48_000 });
  for (let second = 0; second < 30 * 60; second += 1) {
    await appendTakePcm(takeId, new Float32Array(48_000).fill(0.1));
    await appendTake(takeId, new Uint8Array(32_000).fill(1));
    peak = Math.max(peak, process.memoryUsage.rss());
  }
  console.log(
    `memory over a 30-minute take (aim: under 50 MB more): ${((peak - before) / 1e6).toFixed(0)} MB more`,
  );
  await measure("saving that take", () => finishTake(takeId));
}

/** Speech of that length, with 150 words a minute. */
function speechOf(seconds: number): Speech {
  const sentence = spoken({ gain: -6, noise: 0.002 }).samples;
  return {
    samples: new Float32Array(seconds * RATE).map((_, at) => sentence[at % sentence.length]!),
    words: Array.from({ length: seconds * 2.5 }, (_, index) => ({
      text: "word",
      start: index * 0.4,
      end: index * 0.4 + 0.3,
    })),
  };
}

async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`${what}: ${((performance.now() - start) / 1000).toFixed(2)} s`);
}
