/*
 * Checks in tables how a snapshot, the settings and a progress event become step states and a main
 * action, and how measurements become training advice. The rows sit on the edges: a total of zero,
 * a step that isn't shown, and values that round to a limit without meeting it.
 */
import { expect, test } from "vitest";
import { CLEANUP_DEFAULTS } from "../../../src/shared/narration/cleanup.ts";
import { snapshot, step } from "../testing/fixtures.ts";
import { finishStatus, trainingChecks, type FinishProgress } from "./status.ts";

// Each row is laid over a running job. The section has no video, so three steps are shown:
// cleanup, normalise and combine. An event for the video step therefore matches none of them, and
// all wait.
test.each<[Partial<FinishProgress>, string[]]>([
  [{ step: "normalise", done: 1, total: 3 }, ["done", "2 of 3", "waiting"]],
  [{ step: "normalise", done: 3, total: 3 }, ["done", "done", "waiting"]],
  [{ step: "cleanup", done: 0, total: 0 }, ["running", "waiting", "waiting"]],
  [{ step: "video" }, ["waiting", "waiting", "waiting"]],
  [{ state: "error", step: "combine" }, ["waiting", "waiting", "waiting"]],
  [{ state: "done" }, ["done", "done", "done"]],
])("the steps at %j", (event, states) => {
  const narration = snapshot([step("a", "done")], { options: { combine: true } });
  const { steps } = finishStatus(narration, CLEANUP_DEFAULTS, {
    slug: "trip",
    job: "finish",
    state: "running",
    ...event,
  });
  // A counter takes the place of its state, so "2 of 3" stands for a running step.
  expect(steps.map(({ state, counter }) => counter ?? state)).toEqual(states);
});

test.each([
  [false, undefined, 0, { finished: false, action: "Finish narration" }],
  [true, undefined, 0, { finished: false, action: "Run again" }],
  [true, "then", 1, { finished: false, action: "Apply new settings" }],
  [true, "then", 0, { finished: true, fraction: 1 }],
])("mastered: %s, finished: %s, air: %i", (mastered, finishedAt, air, status) => {
  // The sections were mastered with the defaults, so an air of 1 means changed settings and 0 the
  // same ones. Without finishedAt the settings aren't compared, and the action is Run again.
  const narration = snapshot([step("a", "done", { mastered })], {
    finishedAt,
    masteredWith: CLEANUP_DEFAULTS,
  });
  expect(finishStatus(narration, { ...CLEANUP_DEFAULTS, air }, undefined)).toMatchObject(status);
});

test.each([
  [{ durationSeconds: 30 }, 0, false, "Under 1 min: aim for 30+ min for a professional clone"],
  [{ durationSeconds: 29.5 * 60 }, 0, false, "30 min: aim for 30+ min for a professional clone"],
  [{ durationSeconds: 30 * 60 }, 0, true, "30 min: a good amount"],
  [{ durationSeconds: 3600 }, 0, true, "60 min: plenty (more than an hour adds little)"],
  [{ noiseFloorDb: -59.6 }, 1, false, "Background noise -60 dB: louder than -60 dB, the clone may learn it"],
  [{ noiseFloorDb: -60.4 }, 1, true, "Background noise -60 dB: quiet"],
  [{}, 1, true, "Background noise: couldn't measure"],
  [{ clippedSections: 1 }, 2, false, "1 section may have clipped: re-record them a little quieter"],
])("the training check of %j", (quality, index, passes, text) => {
  // The index picks the check: 0 length, 1 noise, 2 clipping. Values of -59.6 and -60.4 both read
  // as -60 dB, yet only the second passes.
  const checks = trainingChecks({ durationSeconds: 0, noiseFloorDb: null, clippedSections: 0, ...quality });
  expect(checks[index]).toEqual({ passes, text });
});
