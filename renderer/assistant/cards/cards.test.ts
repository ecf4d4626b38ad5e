import { expect, test } from "vitest";
import type { AssetEntry } from "../../../src/shared/workspace/files.ts";
import { video, workflow } from "../../testing/index.ts";
import { openChat } from "../testing/open-chat.ts";
import { asks, asksToDelete, call, message, QUESTION } from "../testing/script.ts";
import { isAttachedCopy } from "./concepts.ts";

test.each([
  ["dawn.png", "concepts/dawn.png", true],
  ["dawn-2.png", "concepts/dawn.png", true],
  ["dawn-2b.png", "concepts/dawn.png", false],
  ["dawn-2.jpg", "concepts/dawn.png", false],
  ["dusk.png", "concepts/dawn.png", false],
  ["dawn-12", "concepts/dawn", true],
])("%s is a copy of %s: %s", (name, path, expected) => expect(isAttachedCopy(name, path)).toBe(expected));

test("a question is answered by keys, and a deletion only in the last message", async () => {
  const waiting = { state: "approval-requested", approval: { id: "old" } };
  const earlier = message(
    "assistant",
    call("ask_user", { question: "Earlier?" }, { state: "input-available" }),
    call("delete_track", { video: "trip", track: "t2" }, waiting),
  );
  const tracks = [{ id: "t2", title: "Captions", clips: [] }];
  const { page, panel, composer, button, send, nextTurn } = await openChat([earlier], {
    answers: { "videos:get": (slug) => ({ ...video(slug), tracks }) },
  });
  await page.getByRole("button", { name: "Skip question" }).click();
  await button("Delete").waitFor();
  await send("Never mind");
  const turn = await nextTurn();
  await expect.poll(() => button("Delete").count()).toBe(0);
  await panel.getByText("Delete the track Captions?").waitFor();

  await turn.end(...asks());
  const card = panel.getByRole("group", { name: "Question from the assistant" });
  const own = card.getByRole("textbox", { name: "Your own answer" });
  const checked = () => card.getByRole("radio", { checked: true }).allTextContents();
  await panel.getByPlaceholder("Answer the question above…").waitFor();
  expect(await composer.evaluate((box) => box === document.activeElement)).toBe(true);
  await card.getByText(QUESTION.question).click();
  for (const [key, letter] of [
    ["Enter", ""],
    ["ArrowUp", "C"],
    ["ArrowDown", "A"],
    ["Shift+B", "B"],
    ["d", "B"],
    ["Control+c", "B"],
  ] as const) {
    await page.keyboard.press(key);
    expect((await checked()).join().slice(0, 1), key).toBe(letter);
  }
  await own.press("Space");
  await own.press("Enter");
  expect([await checked(), await button("Submit").isDisabled()]).toEqual([[], true]);
  // As the Video tab's shortcuts do.
  await page.evaluate(() =>
    addEventListener("keydown", (event) => event.key === " " && event.preventDefault()),
  );
  await card.getByRole("radio", { name: "Experts" }).press("Space");
  expect(await own.inputValue()).toBe("");
  await page.keyboard.press("Enter");

  const resumed = await nextTurn();
  expect(resumed.request.messages.at(-1)!.parts[0]!.output).toEqual({ answer: "option", label: "Experts" });
  await panel.getByRole("group", { name: "Answered question" }).getByText("Dense and quick").waitFor();
  await resumed.end({ type: "start-step" }, ...asksToDelete());
  await panel.getByText("Delete notes.md? Nothing uses it.").waitFor();
  expect(await panel.getByText("Deleted").count()).toBe(0);
  await button("Keep file").click();
  await (await nextTurn()).end({ type: "tool-output-denied", toolCallId: "deletion" });
  await panel.getByText("Deletion declined.").waitFor();
  await panel.getByText("Kept notes.md").waitFor();

  await composer.fill("Delete both");
  await button("Send").click();
  expect(await composer.evaluate((box) => box === document.activeElement)).toBe(true);
  await (await nextTurn()).end(...asksToDelete("one"), ...asksToDelete("other"));
  await button("Delete").first().click();
  await panel.getByText("Deletion approved.").waitFor();
  await send("Wait");
  await panel.getByText("Stopped before it finished.").waitFor();
  expect(await panel.getByText("Deletion approved.").count()).toBe(0);
});

test("a stage is approved as it stands now, and only for the active video", async () => {
  const checks = [{ label: "Has a tone", ok: false, required: false }];
  const request = (video: string, stage: string) =>
    call(
      "request_approval",
      {},
      { output: { video, stage, summary: "Have a look.", ready: video !== "trip", checks: [] } },
    );
  const failed = call("request_approval", { stage: "media" }, { output: { error: "No such video." } });
  const { page, panel } = await openChat(
    [message("assistant", request("trip", "brief"), request("other", "script"), failed)],
    {
      answers: {
        "workflow:status": (slug) => workflow(slug, 0, checks),
        "videos:list": () => [video("trip"), video("other")],
      },
    },
  );
  const card = panel.getByRole("region", { name: "Brief ready for review" });
  await card.getByText("Has a tone (recommended)").waitFor();
  await panel.getByText("No such video.").waitFor();
  expect(await panel.getByRole("button", { name: "Approve script" }).isDisabled()).toBe(true);

  const approvals = page.bridge.hold("workflow:approve");
  await card.getByRole("button", { name: "Approve brief" }).click();
  (await approvals()).fail("Not ready to approve: Has a title.");
  await page.getByText("Not ready to approve: Has a title.").waitFor();
  await card.getByRole("button", { name: "Approve brief" }).click();
  (await approvals()).answer(workflow("trip", 1));
  await card.getByText("Approved").waitFor();
  await page.getByText("Brief approved").waitFor();

  await panel.getByRole("button", { name: "Open script" }).click();
  await panel.getByPlaceholder("Ask about “other”…").waitFor();
});

test("a concept is declined with a reason, attached after all, or found among the references", async () => {
  const concept = (title: string) =>
    call(
      "generate_concept_image",
      {},
      {
        toolCallId: title,
        output: {
          video: "trip",
          title,
          concept: "Mist.",
          path: `assets/${title}.png`,
          aspect: "16:9",
          duration: null,
          label: "Soft",
        },
      },
    );
  let references: string[] = [];
  const { page, panel, button } = await openChat([message("assistant", concept("Dawn"), concept("Dusk"))], {
    answers: {
      "videos:listReferences": () => references.map((name) => ({ name }) as AssetEntry),
      "chat:toolDecisions": () => ({
        Dusk: { status: "declined", reason: "Too dark", at: new Date(2025, 0, 1, 15, 7).toISOString() },
      }),
      "chat:setToolDecision": () => {},
    },
  });
  await panel.getByRole("button", { name: "Dusk 16:9 · Soft Declined" }).click();
  await panel.getByText("Declined 3:07 PM").waitFor();
  await panel.getByText("Too dark").waitFor();
  references = ["Dusk-2.png"];
  await page.bridge.push("workspace:changed", { paths: [], source: "assistant" });
  await panel.getByRole("button", { name: /Dusk.*Accepted/ }).waitFor();

  await button("Not a fit").click();
  await panel.getByLabel("Reason").fill(" Too pink ");
  await button("Decline").click();
  await panel.getByRole("button", { name: /Dawn.*Declined/ }).click();
  const attachments = page.bridge.hold("videos:attachConcept");
  await button("Attach to brief").click();
  await button("Attaching…").waitFor();
  (await attachments()).fail("That concept image is no longer available.");
  await page.getByText("That concept image is no longer available.").waitFor();
  await button("Attach to brief").click();
  (await attachments()).answer("assets/references/trip/Dawn.png");
  expect(await page.bridge.received("chat:setToolDecision", 2)).toMatchObject([
    ["first", "Dawn", { status: "declined", reason: "Too pink" }],
    ["first", "Dawn", { status: "accepted" }],
  ]);
});
