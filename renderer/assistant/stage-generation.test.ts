import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toast } from "../shell/kit/index.ts";
import {
  getActivity,
  requestAssistantMessage,
  setAssistantBusy,
  subscribeActivity,
  takeAssistantMessage,
} from "./requests.ts";
import { isGenerating, startStageGeneration } from "./stage-generation.ts";

const generate = (stage: string) =>
  startStageGeneration({ key: `${stage}:trip`, text: `Write the ${stage}` });
const generating = () => ["script", "storyboard"].filter((stage) => isGenerating(`${stage}:trip`));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  takeAssistantMessage();
  setAssistantBusy(false);
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a request waits for the turn that runs; a newer one takes its place, a blank one is none", () => {
  const seen: string[] = [];
  const stop = subscribeActivity(() => seen.push(getActivity()));
  requestAssistantMessage({ text: "  " });
  setAssistantBusy(true);
  setAssistantBusy(true);
  requestAssistantMessage({ text: "first" });
  requestAssistantMessage({ text: " second ", procedure: "write-script" });
  setAssistantBusy(false);
  expect(takeAssistantMessage()).toEqual({ text: "second", procedure: "write-script" });
  expect(takeAssistantMessage()).toBeNull();
  setAssistantBusy(false);
  expect(seen).toEqual(["running", "running", "running", "queued", "running", "idle"]);
  stop();
});

test("a stage is being written until the assistant rests after its turn", () => {
  setAssistantBusy(true); // at something else
  generate("script");
  setAssistantBusy(false);
  expect(generating()).toEqual(["script"]);
  takeAssistantMessage();
  vi.advanceTimersByTime(60_000);
  expect(generating()).toEqual(["script"]);
  setAssistantBusy(false);
  expect(generating()).toEqual([]);
});

test("a request that nobody takes is given up after ten seconds, and said so once", () => {
  const error = vi.spyOn(toast, "error").mockReturnValue(1);
  generate("script");
  vi.advanceTimersByTime(9000);
  generate("storyboard");
  vi.advanceTimersByTime(1000);
  expect(generating()).toEqual(["storyboard"]);
  setAssistantBusy(true);
  vi.advanceTimersByTime(20_000);
  expect(generating()).toEqual(["storyboard"]);
  expect(error.mock.calls).toEqual([
    ["The assistant didn't start. Check the assistant panel and try again."],
  ]);
});
