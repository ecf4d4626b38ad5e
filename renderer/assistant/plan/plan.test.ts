import { expect, test } from "vitest";
import type { Plan, PlanStepStatus } from "../../../src/shared/assistant/plans.ts";
import { openChat } from "../testing/open-chat.ts";
import { call, message } from "../testing/script.ts";

const plan = (statuses: PlanStepStatus[], patch: Partial<Plan> = {}) =>
  ({
    conversationId: "first",
    title: "Build it",
    goal: "A finished film",
    status: "active",
    steps: statuses.map((status, index) => ({
      id: `s${index}`,
      title: `Step ${index}`,
      description: "Work",
      note: "Pick a voice",
      status,
    })),
    ...patch,
  }) as Plan;

test("a plan opens when it needs the user, and is cancelled only after a question", async () => {
  const { page, panel, button, send } = await openChat([message("assistant", call("create_plan", {}))], {
    answers: {
      "plans:get": () => plan(["completed", "in_progress", "cancelled"]),
      "plans:cancel": () => null,
      "plans:dismiss": () => null,
    },
  });
  const widget = panel.getByRole("region", { name: "Plan" });
  const header = (name: string, expanded: boolean) =>
    widget.getByRole("button", { name, expanded }).waitFor();
  const remembered = () => page.evaluate(() => localStorage.getItem("ostrel.plan-expanded:first"));
  await header("1 of 2 · Build it Step 1…", false);
  await page.bridge.push("plan:changed", plan(["completed", "blocked"]));
  await page.bridge.push("plan:changed", plan([], { conversationId: "other" }));
  await header("Needs you: Step 1", true);
  await widget.getByText("Pick a voice").waitFor();
  expect(await remembered()).toBeNull();
  await page.keyboard.press("Escape");
  await header("Needs you: Step 1", false);
  expect(await remembered()).toBe("0");

  await send("Go");
  await panel.getByTitle("Show the plan").click();
  await button("Cancel plan").click();
  await button("Cancel").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect([...page.bridge.requests("chat:abort"), ...page.bridge.requests("plans:cancel")]).toEqual([]);
  await button("Cancel plan").click();
  await page.getByRole("dialog").getByRole("button", { name: "Cancel plan" }).click();
  expect(await page.bridge.received("plans:cancel")).toEqual([["first"]]);
  await page.bridge.received("chat:abort");

  const cancelled = plan(["completed", "cancelled", "cancelled"], {
    status: "cancelled",
    cancelledByUser: true,
  });
  await page.bridge.push("plan:changed", cancelled);
  await header("1 of 3 Cancelled", true);
  await button("Dismiss").click();
  await page.bridge.received("plans:dismiss");
  await page.bridge.push("plan:changed", { ...cancelled, dismissedAt: "2025-01-01T00:00:00Z" });
  await widget.waitFor({ state: "detached" });
});
