import { setImmediate as settled } from "node:timers/promises";
import { describe, expect, test } from "vitest";
import type { BackgroundEffect } from "../../../../src/shared/background.ts";
import { Listeners } from "../../../../src/shared/base/listeners.ts";
import type { BackgroundStatus } from "../../../../src/shared/media/background-jobs.ts";
import { JobFollower, processingText, WorkspaceJobs, type StatusBridge } from "./jobs.ts";

type State = BackgroundStatus["state"];
const status = (state: State, more: Partial<BackgroundStatus> = {}): BackgroundStatus => ({
  ...{ root: "/films", key: "mine", src: "me.mp4", state, progress: 0 },
  ...more,
});

/** A process whose answers wait for the test. */
function scriptedBridge() {
  const events = new Listeners<[BackgroundStatus]>();
  const asked: PromiseWithResolvers<unknown>[] = [];
  const ask = () => asked[asked.push(Promise.withResolvers()) - 1]!.promise as Promise<never>;
  const bridge: StatusBridge = { status: ask, statuses: ask, onStatus: events.subscribe };
  return { bridge, asked, events };
}

describe("following one job", () => {
  /** An event; or the n-th request's answer or failure; or the view's going. */
  type Step = BackgroundStatus | [request: number, answer: BackgroundStatus | null | Error] | "stop";
  const [queued, matting, ready, failed] = [
    status("queued"),
    status("matting"),
    status("ready"),
    status("error"),
  ];
  const other = status("matting", { key: "other" });
  const missing = status("error", { key: "" });
  const strangers = [{ root: "/copy" }, { src: "you.mp4" }, { preview: true }].map((more) =>
    status("ready", more),
  );

  async function follow(steps: Step[], effect: BackgroundEffect = { mode: "blur" }) {
    const { bridge, asked, events } = scriptedBridge();
    const job = new JobFollower(bridge, { root: "/films", src: "me.mp4", effect });
    const shown: (State | undefined)[] = [];
    job.subscribe(() => shown.push(job.state?.state));
    const stop = job.start();
    for (const step of steps) {
      if (step === "stop") stop();
      else if (!Array.isArray(step)) events.emit(step);
      else asked[step[0]]![step[1] instanceof Error ? "reject" : "resolve"](step[1]);
      await settled();
    }
    return { shown, requests: asked.length };
  }

  test.each<[string, Step[], State[], number]>([
    [
      "a known job's events are shown",
      [[0, queued], matting, other, ready],
      ["queued", "matting", "ready"],
      1,
    ],
    ["a later job is picked up", [[0, null], queued, [1, matting], ready], ["matting", "ready"], 2],
    ["another effect's job is not", [[0, null], other, [1, null]], [], 2],
    [
      "other workspaces, files and previews are ignored",
      [...strangers, [0, queued], ...strangers],
      ["queued"],
      1,
    ],
    ["an answer doesn't bring back the event that asked", [[0, null], queued, [1, failed]], ["error"], 2],
    ["an event outdates the answers under way", [queued, ready, [0, queued], [1, queued]], ["ready"], 3],
    ["another job's event doesn't", [other, [0, queued]], ["queued"], 2],
    ["an earlier request's late answer is dropped", [other, [1, ready], [0, matting]], ["ready"], 2],
    ["a missing file keeps it asking", [[0, missing], queued, [1, queued]], ["error", "queued"], 2],
    ["a failed request loses no event", [ready, [1, new Error("Gone")], [0, queued]], ["ready"], 2],
    ["nothing is shown after the end", ["stop", [0, queued], ready], [], 1],
  ])("%s", async (_name, steps, shown, requests) => expect(await follow(steps)).toEqual({ shown, requests }));

  test("an effect that doesn't resolve asks for nothing", async () => {
    expect(await follow([queued], { mode: "replace" })).toEqual({ shown: [], requests: 0 });
  });
});

test("a workspace's statuses are its own, and the newest", async () => {
  const { bridge, asked, events } = scriptedBridge();
  const jobs = new WorkspaceJobs(bridge, "/films");
  jobs.start();
  events.emit(status("ready"));
  const you = (state: State, more = {}) => status(state, { src: "you.mp4", ...more });
  asked[0]!.resolve([status("matting"), you("error"), you("queued"), you("ready", { root: "/copy" })]);
  await settled();
  events.emit(you("ready", { preview: true }));
  events.emit(status("error", { root: "/copy" }));
  expect(Object.fromEntries(jobs.state)).toEqual({ "me.mp4": status("ready"), "you.mp4": you("queued") });

  const badge = () => processingText(["none.mp4", "me.mp4", "you.mp4"], jobs.state);
  expect(badge()).toBe("Processing background…");
  events.emit(status("matting", { message: "Finding you", progress: 0.256 }));
  expect(badge()).toBe("Finding you 26%");
  events.emit(status("cancelled"));
  events.emit(you("error"));
  expect(badge()).toBeNull();
});

test("without progress, a workspace's statuses change with their states alone", () => {
  const { bridge, events } = scriptedBridge();
  const jobs = new WorkspaceJobs(bridge, "/films", { progress: false });
  const seen: unknown[] = [];
  jobs.subscribe(() => seen.push(jobs.state.get("me.mp4")!.state));
  jobs.start();
  for (const progress of [0.1, 0.2]) events.emit(status("matting", { progress }));
  events.emit(status("ready"));
  expect(seen).toEqual(["matting", "ready"]);
});
