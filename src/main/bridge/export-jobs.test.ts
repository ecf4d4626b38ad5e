import os from "node:os";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { Listeners } from "../../shared/base/listeners.ts";
import type { RenderStatus } from "../../shared/render/status.ts";
import type { Workspace } from "../workspace/index.ts";
import { ExportJobs } from "./export-jobs.ts";

/** A job that has started, on a render service that the test plays. */
async function startJob() {
  const { subscribe, emit } = new Listeners<[RenderStatus]>();
  const render = Promise.withResolvers<void>();
  const cancelRender = vi.fn();
  const jobs = new ExportJobs({
    renderInProgress: () => false,
    renderVideo: () => render.promise,
    cancelRender,
    onRenderStatus: subscribe,
  });
  const report = (progress: number, message: string) => {
    emit({ state: "rendering", video: "demo", format: "16x9", progress, message });
    return nextTurn();
  };
  const starting = jobs.startExport({} as Workspace, "demo", "16x9", path.join(os.tmpdir(), "demo.mp4"));
  await report(0, "Compiling");
  return { id: (await starting).id, jobs, emit, report, render, cancelRender };
}

test("a wait reports each whole percent once, and a finished job stays as it is", async () => {
  const { id, jobs, emit, report, cancelRender } = await startJob();
  const lines: string[] = [];
  const waiting = jobs.waitForJob(id, ({ done, message }) => lines.push(`${done} ${message}`));
  for (const progress of [0.004, 0.5, 0.509, 0.51]) await report(progress, `At ${progress}`);
  emit({ state: "error", video: "other", message: "Not this job's" });
  emit({ state: "done", video: "demo", outputs: ["demo-2.mp4"] });
  emit({ state: "idle" });
  const job = await waiting;
  const finishedAt = expect.any(String);
  expect(job).toMatchObject({ state: "done", progress: 1, output: "demo-2.mp4", finishedAt });
  expect(lines).toEqual(["0 Compiling", "50 At 0.5", "51 At 0.51"]);
  expect(jobs.cancelJob(id)).toEqual(job);
  expect(cancelRender).not.toHaveBeenCalled();
});

type Started = Awaited<ReturnType<typeof startJob>>;

test.each<[string, (started: Started) => void]>([
  [
    "CancelButton.tsx: broken",
    ({ emit }) => emit({ state: "error", video: "demo", message: "CancelButton.tsx: broken" }),
  ],
  ["No space left", ({ render }) => render.reject(new Error("No space left"))],
  ["The export ended without a result.", ({ render }) => render.resolve()],
])("a job fails with %j", async (message, end) => {
  const started = await startJob();
  const waiting = started.jobs.waitForJob(started.id, () => {});
  end(started);
  await expect(waiting).rejects.toMatchObject({ code: "FAILED", message, details: { state: "error" } });
});
