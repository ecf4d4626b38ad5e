import { describe, expect, test } from "vitest";
import type { Clip, Track } from "../../../src/shared/schema/browser.ts";
import { openPage, workspace, type OpenPageOptions, type TestPage } from "../../testing/index.ts";

/** Opens the panel on a clip. */
async function inspect(id: string, { clock }: OpenPageOptions = {}): Promise<TestPage> {
  const page = await openPage({
    module: "studio/inspector/inspector.fixture.tsx",
    size: { width: 300, height: 1400 },
    clock,
  });
  await select(page, id);
  return page;
}

const select = (page: TestPage, id: string) => page.getByRole("button", { name: id, exact: true }).click();
const field = (page: TestPage, name: string) => page.getByRole("textbox", { name, exact: true });
const button = (page: TestPage, name: string) => page.getByRole("button", { name, exact: true });

/** The clip as the editor would save it. */
async function clip(page: TestPage, id: string): Promise<Clip> {
  const tracks = await page.evaluate(() => window.editor.state.manifest.tracks);
  const all = (tracks: Track[]): Clip[] =>
    tracks.flatMap(({ clips }) =>
      clips.flatMap((clip) => [clip, ...("tracks" in clip ? all(clip.tracks) : [])]),
    );
  return all(tracks).find((clip) => clip.id === id)!;
}
const props = async (page: TestPage, id = "intro") => (await clip(page, id)).props ?? {};

/** Presses at a control's middle and moves on from there, in pixels. */
async function drag(page: TestPage, name: string, dx: number, dy: number) {
  const box = (await page.getByLabel(name, { exact: true }).boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + dx, y + dy, { steps: 5 });
  await page.mouse.up();
}

test("title and length go to the clip that they were typed for", async () => {
  const page = await inspect("intro");
  await field(page, "Title").fill("  Opening  ");
  await select(page, "outro");
  expect([await clip(page, "intro"), await clip(page, "outro")]).toMatchObject([
    { title: "Opening" },
    { title: "Outro" },
  ]);
  await field(page, "Duration").click();
  await page.keyboard.type("0:01");
  await select(page, "intro");
  expect([await clip(page, "intro"), await clip(page, "outro")]).toMatchObject([
    { durationInFrames: 100 },
    { durationInFrames: 30 },
  ]);

  const lengths: [string, number, string][] = [
    ["2.5s", 75, "2.5"],
    ["12f", 75, "2.5"],
    ["0", 1, "0"],
    ["1:30", 2700, "90"],
  ];
  await select(page, "outro");
  for (const [text, frames, shown] of lengths) {
    await field(page, "Duration").click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    expect((await clip(page, "outro")).durationInFrames, text).toBe(frames);
    expect(await field(page, "Duration").inputValue()).toBe(shown);
  }
  // Others change the length while the keyboard is in its field, after a save for example.
  await field(page, "Duration").click();
  await page.keyboard.type("2");
  await page.evaluate(() => window.editor.settle());
  await page.evaluate(() => window.editor.setDuration("outro", 90));
  await page.keyboard.press("Enter");
  expect((await clip(page, "outro")).durationInFrames).toBe(90);

  await field(page, "Title").fill(" ");
  await field(page, "Title").press("Enter");
  expect(await field(page, "Title").inputValue()).toBe("Outro");

  // An editor that needs everything gets a text that is still being typed.
  await field(page, "Title").fill("The end");
  await page.evaluate(() => window.editor.settle());
  expect((await clip(page, "outro")).title).toBe("The end");
});

describe("audio dials", () => {
  test("are handed on once, when they rest or their clip goes", async () => {
    const page = await inspect("intro", { clock: true });
    await page.evaluate(() => {
      window.states = new Set();
      window.editor.subscribe(() => window.states.add(window.editor.state.manifest.tracks));
    });
    await drag(page, "Volume", 0, -40);
    expect((await props(page))._audio).toEqual({ gain: -3 });
    await page.clock.runFor(250);
    await expect.poll(async () => (await props(page))._audio).toMatchObject({ gain: 6, evenness: 0 });
    expect(await page.evaluate(() => window.states.size)).toBe(1);

    await page.getByLabel("Rumble").press("ArrowUp");
    await page.getByLabel("Rumble").press("End");
    await select(page, "outro");
    expect((await props(page))._audio).toMatchObject({ gain: 6, rumbleHz: 150 });
    expect(await props(page, "outro")).toEqual({});

    await select(page, "intro");
    await page.getByLabel("Noise").press("End");
    await page.evaluate(() => window.editor.undo());
    expect((await props(page))._audio).not.toMatchObject({ noiseReduction: 20 });
    await page.getByRole("region", { name: "Audio" }).getByRole("button", { name: "Reset" }).click();
    expect(await props(page)).toMatchObject({ _background: { mode: "blur", blur: 60 } });
    expect(await props(page)).not.toHaveProperty("_audio");
  });

  test("show what is heard: a scene's, until the clip has its own", async () => {
    const page = await inspect("answer");
    await page.getByText('Using the audio settings from "Interview".').waitFor();
    expect(await button(page, "Reset").isDisabled()).toBe(true);
    await page.getByLabel("Volume").dblclick();
    await expect
      .poll(async () => (await props(page, "answer"))._audio)
      .toMatchObject({ gain: 0, rumbleHz: 80 });
    await page.getByText("Using the audio settings").waitFor({ state: "detached" });
    await page.getByLabel("Rumble").dblclick();
    await expect
      .poll(async () => (await props(page, "answer"))._audio)
      .toMatchObject({ gain: 0, rumbleHz: 0 });
    await page.getByRole("region", { name: "Audio" }).getByRole("button", { name: "Reset" }).click();
    await page.getByText("Using the audio settings").waitFor();
  });

  test("are shown as chosen, and always while in use", async () => {
    const page = await inspect("intro");
    const dials = () =>
      page
        .getByRole("region", { name: "Audio" })
        .getByRole("slider")
        .evaluateAll((all) => all.map((dial) => dial.ariaLabel));
    await button(page, "Choose audio controls").click();
    const volume = page.getByRole("menuitemcheckbox", { name: "Volume In use" });
    expect(await volume.isDisabled()).toBe(true);
    for (const name of ["Rumble", "Noise", "Echo", "Air"]) {
      await page.getByRole("menuitemcheckbox", { name }).click();
    }
    await page.keyboard.press("Escape");
    await expect.poll(dials).toEqual(["Volume", "Air"]);
    await page.reload();
    await select(page, "intro");
    expect(await dials()).toEqual(["Volume", "Air"]);
    await button(page, "Choose audio controls").click();
    await page.getByRole("menuitem", { name: "Show the default controls" }).click();
    await expect.poll(dials).toEqual(["Volume", "Rumble", "Noise", "Echo"]);
  });
});

test("a background is inherited until it is changed", async () => {
  const page = await inspect("answer");
  const section = page.getByRole("region", { name: "Background" });
  await section.getByText('Using the background from the scene "Interview".').waitFor();
  await section.getByRole("radio", { name: "Original" }).click();
  expect((await props(page, "answer"))._background).toEqual({ mode: "original", blur: 40, enabled: true });
  await section.getByRole("button", { name: "Inherit" }).click();
  expect(await props(page, "answer")).toEqual({ src: "assets/video/talk.mp4" });
  await section.getByRole("slider", { name: "Blur amount" }).press("ArrowRight");
  await section.getByRole("slider", { name: "Blur amount" }).press("ArrowRight");
  await expect
    .poll(async () => (await props(page, "answer"))._background)
    .toEqual({ mode: "blur", blur: 42 });
});

test("the background editor applies to the clip that it was opened for", async () => {
  const page = await inspect("answer");
  const section = page.getByRole("region", { name: "Background" });
  const dialog = page.getByRole("dialog", { name: "Background · talk.mp4" });
  const apply = async (mode: string, label = "Apply") => {
    await dialog.getByRole("radiogroup", { name: "Background" }).getByRole("radio", { name: mode }).click();
    await dialog.getByRole("button", { name: label }).click();
  };
  const running = { root: workspace().root, key: "a1", src: "assets/video/talk.mp4", progress: 0.25 };
  page.bridge.answer("background:process", () => ({ ...running, state: "queued" as const }));
  await section.getByText("Processes when the preview plays this clip.").waitFor();
  page.bridge.answer("background:status", () => ({ ...running, state: "matting", device: "cpu" }) as const);
  await page.bridge.push("background:status", { ...running, state: "matting" });
  await section.getByText("25%").waitFor();
  expect(await section.getByText("CPU").or(button(page, "Stop processing")).count()).toBe(0);

  await button(page, "Edit background…").click();
  await page.evaluate(() => window.editor.setProps("answer", (props) => ({ ...props, volume: 2 })));
  await apply("Blur");
  await dialog.waitFor({ state: "detached" });
  const blur = { mode: "blur", blur: 40, enabled: true };
  const others = { src: "assets/video/talk.mp4", volume: 2 };
  expect(await props(page, "answer")).toEqual({ ...others, _background: blur });
  expect(page.bridge.requests("background:process")).toEqual([
    ["assets/video/talk.mp4", blur],
    ["assets/video/room.mp4", blur],
  ]);
  await page.evaluate(() => window.editor.undo());
  expect(await props(page, "answer")).toEqual(others);

  await section.getByRole("radio", { name: "Replace" }).click();
  await button(page, "Choose or make one…").click();
  await apply("Original", "Use original");
  await dialog.waitFor({ state: "detached" });
  expect((await props(page, "answer"))._background).toEqual({ mode: "original" });
  expect(page.bridge.requests("background:process")).toHaveLength(2);

  await button(page, "Edit background…").click();
  await page.evaluate(() => window.editor.remove("talk"));
  await apply("Blur");
  await page.getByText("That clip is no longer in the video").waitFor();
  expect(await dialog.getByRole("slider", { name: "Blur amount" }).isVisible()).toBe(true);
});
