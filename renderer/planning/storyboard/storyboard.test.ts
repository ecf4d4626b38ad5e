import { expect, test } from "vitest";
import type { PendingReview } from "../../../src/shared/assistant/reviews.ts";
import type { ComponentEntry } from "../../../src/shared/workspace/files.ts";
import type { MediaItem, Scene } from "../../../src/shared/workspace/storyboard.ts";
import { scene, script, section, slice, voice } from "../testing/documents.ts";
import { openTab, picture } from "../testing/open-tab.ts";
import { sceneTimings } from "./scenes.ts";

test.each([
  [
    [["said"], ["timed"]],
    [
      [3, 6],
      [10, 4],
    ],
  ],
  [
    [["timed"], ["said", "timed"], ["nothing"]],
    [
      [0, 4],
      [4, 5.2],
      [9.2, 0],
    ],
  ],
])("scenes over %j start and last %j", (covered, expected) => {
  const sections = new Map(
    [section("said", "", slice(3, 10)), section("timed", "", { durationSeconds: 4 })].map((one) => [
      one.id,
      one,
    ]),
  );
  const timings = sceneTimings({
    scenes: covered.map((sectionIds) => scene("s", { sectionIds })),
    sections,
    removed: [{ start: 5, end: 6 }],
  });
  expect(timings.map(({ start, seconds }) => [start, seconds])).toEqual(expected);
});

test("scenes are added, dragged, deleted and given frames, while others change the board", async () => {
  const { page, tab, button, choose, documents, changeOutside } = await openTab(
    "storyboard",
    {},
    {
      files: { "assets/frame.png": picture() },
      answers: {
        "reviews:list": () => [
          { path: "videos/trip/storyboard.json", added: 1, removed: 0 } as PendingReview,
        ],
      },
    },
  );
  const titles = () => documents.storyboard.scenes.map(({ title }) => title).join();
  await tab.getByRole("heading", { name: "Plan the storyboard" }).waitFor();
  await button("Add scene").last().click();
  await expect.poll(() => documents.storyboard.scenes[0]?.id).toMatch(/^s1-\w{4}$/);
  await changeOutside("storyboard", { scenes: [] });
  page.bridge.hold("chat:start");
  await button("Generate storyboard").click();
  await tab.getByText("Planning scenes from the brief and the script…").waitFor();

  const odd = {
    title: 4,
    onScreenText: ["Light", "and water"],
    image: "assets/gone.png",
  } as unknown as Scene;
  await changeOutside("storyboard", {
    scenes: [
      scene("A", { keyPoint: "Leaves eat light." }),
      scene("B", { image: "assets/frame.png" }),
      scene("C"),
      scene("D", odd),
    ],
  });
  await tab.getByText("4 scenes · 16:9").waitFor();
  await tab.getByText("Light and water").waitFor();
  const dragged = await page.evaluateHandle(() => {
    const data: string[] = [];
    addEventListener("drop", ({ dataTransfer }) =>
      data.push(...dataTransfer!.types.toSorted().map((type) => dataTransfer!.getData(type))),
    );
    return data;
  });
  await button("Open scene 01: A").dragTo(button("Open scene 03: C"));
  await expect.poll(titles).toBe("B,C,A,4");
  const [reference, text] = await dragged.jsonValue();
  expect([JSON.parse(reference!), text]).toEqual([
    { kind: "scene", id: "A", label: "Scene 01 · A", video: "trip", detail: "Leaves eat light." },
    "A",
  ]);

  const frames = page.bridge.hold("videos:generateStoryboardImage");
  await button("Scene 04 actions").click();
  await choose("Delete scene");
  await page.getByRole("dialog", { name: "Delete scene 04, “4”?" }).waitFor();
  await button("Delete scene").click();
  await button("Scene 02 actions").click();
  await choose("Generate frame");
  const frame = await frames();
  expect(titles()).toBe("B,C,A");

  // Whoever comes back to the tab finds the frame, which the process has recorded.
  await page.getByRole("tab", { name: "Assets" }).click();
  const made = { image: "assets/frame.png", imagePrompt: "A leaf", imagePlan: "a" };
  documents.storyboard = { scenes: [scene("C", { title: "Theirs", ...made })] };
  frame.answer(made);
  await page.getByRole("tab", { name: "Storyboard" }).click();
  await page.locator("img[src*='frame.png']").waitFor();
});

test("the dialog saves only what was changed in it", async () => {
  const item = (id: string, patch?: Partial<MediaItem>): MediaItem => ({
    id,
    kind: "image",
    title: id,
    detail: "",
    ...patch,
  });
  const first = scene("A", {
    sectionIds: ["a"],
    notes: "Old",
    image: "assets/frame.png",
    imagePrompt: "A leaf",
    assets: [item("sky"), item("sun")],
  });
  const { page, button, choose, documents, changeOutside } = await openTab(
    "storyboard",
    { storyboard: { scenes: [first, scene("B")] }, script: script([voice("Ann")], [section("a", "ann")]) },
    {
      files: { "assets/frame.png": picture() },
      answers: {
        "files:components": () => [
          { path: "components/Title.tsx", name: "Title", usages: [{}] } as ComponentEntry,
        ],
      },
    },
  );
  const dialog = page.getByRole("dialog");
  const show = (name: string) => dialog.getByRole("tab", { name }).click();
  await button("Open scene 01: A").click();
  await dialog.getByText("“Words of a.”").waitFor();
  expect(await button("Save changes").isDisabled()).toBe(true);
  await dialog.getByLabel("Title").fill("Mine");
  await show("Media");
  for (const source of [/^Component/, /^Footage/, /^Still/]) await button(source).click();
  await dialog.getByPlaceholder("Name").first().fill("My sky");
  await dialog.getByRole("combobox").first().click();
  await page.getByRole("option", { name: "Words of a." }).click();
  await show("Visual");
  await dialog.getByLabel("Notes").fill("");

  const theirs = {
    ...first,
    visual: "Theirs",
    assets: [item("sky", { path: "assets/sky.png" }), item("moon")],
  };
  await changeOutside("storyboard", { scenes: [theirs, scene("B")] });
  await expect.poll(() => dialog.getByLabel("What the viewer sees").inputValue()).toBe("Theirs");
  await button("Next scene").click();
  await expect
    .poll(() => documents.storyboard.scenes[0])
    .toEqual({
      ...theirs,
      title: "Mine",
      notes: undefined,
      sources: ["component", "footage", "image"],
      assets: [item("sky", { title: "My sky", path: "assets/sky.png", sectionId: "a" }), item("moon")],
    });

  const frames = page.bridge.hold("videos:generateStoryboardImage");
  await dialog.getByLabel("What should change?").fill(" Closer ");
  await button("Generate frame").click();
  const frame = await frames();
  expect(frame.args).toEqual([{ slug: "trip", sceneId: "B", note: "Closer" }]);
  const made = { image: "assets/frame.png", imagePrompt: "Close up", imagePlan: "b" };
  const record = ({ answer }: typeof frame) => {
    const scenes = documents.storyboard.scenes.map((one) => (one.id === "B" ? { ...one, ...made } : one));
    documents.storyboard = { ...documents.storyboard, scenes };
    answer(made);
  };
  record(frame);
  await expect.poll(() => dialog.getByLabel("Prompt").inputValue()).toBe("Close up");
  await expect.poll(() => dialog.getByLabel("What should change?").inputValue()).toBe("");
  // Only a prompt that was changed in the dialog counts: the scene may be another by now.
  for (const [typed, prompt] of [["Close up"], [" Far away ", "Far away"], ["", ""]] as const) {
    await dialog.getByLabel("Prompt").fill(typed);
    await button("Regenerate").click();
    const again = await frames();
    expect(again.args).toEqual([{ slug: "trip", sceneId: "B", prompt }]);
    record(again);
    await button("Regenerate").and(page.locator(":enabled")).waitFor();
  }

  await show("Components");
  await button("Add component").click();
  await choose("Title");
  await dialog.getByText("1 clip use it").waitFor();
  await button("Add component").click();
  await choose("Describe a new component");
  await dialog.locator("textarea:focus").fill("A lower third");
  await page.keyboard.press("Control+Enter");
  await dialog.waitFor({ state: "detached" });
  expect(documents.storyboard.scenes[1]).toMatchObject({
    components: ["components/Title.tsx"],
    image: "assets/frame.png",
  });
});

test("a scene takes sections of the script from the others, and only Cancel drops what was typed", async () => {
  const { page, button, documents } = await openTab("storyboard", {
    storyboard: { scenes: [scene("A", { sectionIds: ["a", "c"] }), scene("B")] },
    script: script([voice("Ann")], [section("a", "ann"), section("b", "ann"), section("c", "ann")]),
  });
  const dialog = page.getByRole("dialog");
  const show = (name: string) => dialog.getByRole("tab", { name }).click();
  const covered = () => documents.storyboard.scenes.map(({ sectionIds }) => sectionIds.join());
  const title = dialog.getByLabel("Title");

  await button("Open scene 02: B").click();
  await show("Script");
  for (const id of ["c", "b"]) await dialog.getByRole("checkbox", { name: `Words of ${id}.` }).click();
  await dialog.getByText("Moves here from scene 01").waitFor();
  expect(await dialog.getByLabel("Timing").inputValue()).toMatch(/~2s$/);
  await page.keyboard.press("Escape");
  await expect.poll(covered).toEqual(["a", "b,c"]);

  await button("Open scene 01: A").click();
  await title.fill("Beside");
  await show("Visual");
  await dialog.getByLabel("What should change?").fill("Closer");
  await page.mouse.click(5, 400);
  await expect.poll(() => documents.storyboard.scenes[0]!.title).toBe("Beside");
  await button("Open scene 01: Beside").click();
  await title.fill("Typed, and then the tab went");
  await page.locator("#tab-assets").dispatchEvent("click");
  await expect.poll(() => documents.storyboard.scenes[0]!.title).toMatch("Typed");
  await page.getByRole("tab", { name: "Storyboard" }).click();

  await button(/^Open scene 01/).click();
  await title.fill("Dropped");
  await show("Visual");
  expect(await dialog.getByLabel("What should change?").inputValue()).toBe("Closer");
  await button("Cancel").click();
  await button(/^Open scene 01: Typed/).click();
  await show("Visual");
  expect(await dialog.getByLabel("What should change?").inputValue()).toBe("");
});
