import fs from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { wholeAnswer } from "../../../local-service/gateway/wire.ts";
import { failure } from "../../../local-service/index.ts";
import type { ErrorReport } from "../../shared/assistant/chat.ts";
import { signedIn } from "../service/testing/signed-in.ts";
import { isReportFile, submitErrorReport } from "./error-reports.ts";
import { suggestNextSteps } from "./next-steps.ts";
import { createPlan } from "./plans.ts";
import { userSays } from "./testing/chat.ts";

test("next steps are asked for with the state of the video, once the assistant has spoken", async () => {
  const { service, workspace } = await signedIn();
  const limit = vi.spyOn(AbortSignal, "timeout").mockReturnValue(new AbortController().signal);
  onTestFinished(() => limit.mockRestore());
  const suggest = () => suggestNextSteps(workspace, { conversationId: "chat", video: "demo", view: "brief" });
  expect([await suggest(), service.requests]).toEqual([[], []]);

  const messages = [userSays("Hello"), userSays("x".repeat(1000), { role: "assistant" })];
  workspace.db.saveConversation({ id: "chat", video: null, model: null, messages });
  workspace.db.savePlan(
    createPlan({ title: "Film", goal: "Done", steps: [..."ABCDE"].map((title) => ({ title })) }, "chat"),
  );
  const steps = [{ title: "Write it", detail: "Now", prompt: "Write it.", icon: "brief" }];
  service.script("POST /api/v1/gateway/*", () =>
    wholeAnswer({ type: "text", text: JSON.stringify({ steps }) }),
  );
  expect([await suggest(), await suggest()]).toEqual([steps, []]);
  expect(service.requests[0]!.json.prompt[1].content[0].text.split("\n")).toEqual([
    'Video "Demo": Brief in progress · Script locked · Storyboard locked · Media locked · Video locked.',
    "Has: script empty; storyboard empty; timeline empty.",
    "Current stage: Brief, still required: Objective, recommended: Audience and tone; Key messages.",
    "Open tab: brief.",
    'Active plan "Film". Open steps: A; B; C.',
    'User\'s last message: "Hello"',
    `Assistant's last reply (end): "…${"x".repeat(700)}"`,
  ]);
});

test("a report is saved whatever is broken, and posted without the key", async () => {
  const { service, workspace } = await signedIn();
  const app = { version: "1.2.3", path: () => workspace.root };
  const submit = (reference = "qx-err-1") =>
    submitErrorReport(app, workspace, {
      reference,
      tier: "fast",
      video: "demo",
      conversationId: "chat",
    } as ErrorReport);
  workspace.writeText("videos/demo/storyboard.json", "{");

  const { file, sent } = await submit();
  const bundle = JSON.parse(fs.readFileSync(file, "utf8"));
  expect(bundle).toMatchObject({
    app: { version: "1.2.3" },
    video: { brief: { title: "Demo" }, storyboard: null },
  });
  expect([sent, isReportFile(app, file), isReportFile(app, `${file}/../../a.json`)]).toEqual([
    false,
    true,
    false,
  ]);
  await expect(submit("../a")).rejects.toThrow("plain file name");

  vi.stubEnv("OSTREL_ERROR_REPORT_URL", `${service.url}/reports`);
  service.script("POST /reports", failure(500), () => new Response());
  expect([(await submit()).sent, (await submit()).sent]).toEqual([false, true]);
  expect(service.requests[1]!.json).toEqual(bundle);
  expect(service.requests[1]!.headers).not.toHaveProperty("authorization");
});
