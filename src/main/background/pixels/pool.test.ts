/*
 * Runs the pool with real worker threads, to check that pictures reach them, outlive a dead worker
 * and are forgotten in the right order. Pictures are plain greys and the matte is empty, so the
 * first byte of a composite tells which background was used.
 */
import { Worker } from "node:worker_threads";
import { expect, onTestFinished, test } from "vitest";
import { PreparedPictures } from "../engine/prepared-pictures.ts";
import { poolSize, WorkerPool } from "./pool.ts";

const SIZE = { width: 8, height: 8 };
const settings = {
  mode: "replace",
  blur: 0,
  feather: 0,
  tighten: 0,
  cleanColour: true,
  lightWrap: 0,
} as const;
const grey = (level: number) => new Uint8Array(8 * 8 * 3).fill(level);

function openPool() {
  const workers: Worker[] = [];
  // `push` returns the new length, so this stores the worker and hands it over; `workers` keeps
  // replacements too, in order of creation.
  const pool = new WorkerPool(
    2,
    () => workers[workers.push(new Worker(new URL("worker.ts", import.meta.url))) - 1]!,
  );
  onTestFinished(() => pool.close());
  return {
    pool,
    workers,
    prepare: (level: number) =>
      pool.run("prepare", { frame: grey(level), ...SIZE, room: null, depth: 0, matchLight: 0 }),
    /** What is behind nobody in a room of level 7. */
    behind: async (key: string | null) =>
      (await pool.composite({ key, frame: grey(7), matte: new Uint8Array(64), ...SIZE, settings }))[0],
  };
}

test("leaves two processors free", () => expect([0, 2, 4, 10, 64].map(poolSize)).toEqual([1, 1, 2, 8, 8]));

test("every worker has the pictures, also one that replaces a dead one", async () => {
  const { pool, workers, prepare, behind } = openPool();
  pool.setBackground("a", await prepare(100));
  expect(await Promise.all([behind("a"), behind("a"), behind(null)])).toEqual([100, 100, 7]);
  expect(workers).toHaveLength(2);
  await expect(behind("b")).rejects.toThrow("The background picture wasn't ready.");

  // Not awaited yet, so that the next request meets a worker that is ending and must be rejected
  // rather than left waiting.
  const ended = workers[0]!.terminate();
  await expect(behind("a")).rejects.toThrow("A compositing thread stopped (exit code 1).");
  await ended;
  expect(await behind("a")).toBe(100);
  expect(workers).toHaveLength(3);

  // The expectation is attached before closing, so that the rejection finds a handler.
  const waiting = expect(behind("a")).rejects.toThrow("Cancelled");
  await Promise.all([pool.close(), waiting]);
  await expect(behind("a")).rejects.toThrow("Cancelled");
  expect(workers.map(({ threadId }) => threadId)).toEqual([-1, -1, -1]);
});

// Picture 1 is the oldest but still held, so 2 goes instead when the fifth arrives.
test("of five pictures the oldest unused one goes, and a new pool gets those that stay", async () => {
  const { pool, prepare, behind } = openPool();
  const pictures = new PreparedPictures((key) => pool.forgetBackground(key));
  using _running = await pictures.hold("1", pool, () => prepare(1));
  for (const level of [2, 3, 4, 5])
    (await pictures.hold(`${level}`, pool, () => prepare(level)))[Symbol.dispose]();
  expect(await Promise.all(["1", "2", "3"].map((key) => behind(key).catch(() => "gone")))).toEqual([
    1,
    "gone",
    3,
  ]);

  const next = openPool();
  // Preparing again would fail the test: the kept picture has to be handed to the new pool.
  using _again = await pictures.hold("3", next.pool, () => expect.unreachable());
  expect(await next.behind("3")).toBe(3);
});
