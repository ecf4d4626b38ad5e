import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toast } from "../shell/kit/index.ts";
import {
  getActivity,
  requestAssistantMessage,
  setConversationActivity,
  subscribeActivity,
  takeAssistantMessage,
  type AssistantActivity,
} from "./requests.ts";
import { isGenerating, startStageGeneration } from "./stage-generation.ts";

const generate = (stage: string) =>
  startStageGeneration({ key: `${stage}:trip`, text: `Write the ${stage}` });
/** For longer than a moment. */
const becomes = async (activity: AssistantActivity) => setConversationActivity("chat", activity);
const generating = () => ["script", "storyboard"].filter((stage) => isGenerating(`${stage}:trip`));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  while (takeAssistantMessage());
  setConversationActivity("chat", "idle");
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("requests wait in their order until they are taken; a blank one is none", () => {
  const seen: string[] = [];
  const stop = subscribeActivity(() => seen.push(getActivity()));
  requestAssistantMessage({ text: "  " });
  setConversationActivity("chat", "running");
  setConversationActivity("chat", "running");
  requestAssistantMessage({ text: "first" });
  requestAssistantMessage({ text: " second ", procedure: "write-script" });
  setConversationActivity("chat", "idle");
  expect(takeAssistantMessage()).toMatchObject({ text: "first" });
  expect(takeAssistantMessage()).toMatchObject({ text: "second", procedure: "write-script" });
  expect(takeAssistantMessage()).toBeUndefined();
  setConversationActivity("chat", "asking");
  setConversationActivity("another", "running");
  setConversationActivity("another", "idle");
  expect(seen).toEqual(["running", "running", "running", "queued", "asking", "running", "asking"]);
  stop();
});

test("a stage is being written until the assistant rests after its turn, also while it asks something", async () => {
  await becomes("running"); // at something else
  generate("script");
  await becomes("idle");
  expect(generating()).toEqual(["script"]);
  takeAssistantMessage();
  await becomes("running");
  vi.advanceTimersByTime(60_000);
  await becomes("asking");
  expect(generating()).toEqual(["script"]);
  await becomes("running");
  await becomes("idle");
  expect(generating()).toEqual([]);

  generate("storyboard");
  takeAssistantMessage()!.onDropped!();
  expect(generating()).toEqual([]);
});

test("a request that nobody takes is given up after ten seconds, and said so once", async () => {
  const error = vi.spyOn(toast, "error").mockReturnValue(1);
  await becomes("running"); // at something else
  generate("script");
  await becomes("idle");
  vi.advanceTimersByTime(9000);
  generate("storyboard");
  vi.advanceTimersByTime(1000);
  expect(generating()).toEqual(["storyboard"]);
  await becomes("running");
  vi.advanceTimersByTime(20_000);
  expect(generating()).toEqual(["storyboard"]);
  expect(error.mock.calls).toEqual([
    ["The assistant didn't start. Check the assistant panel and try again."],
  ]);
});
