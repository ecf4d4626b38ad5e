import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import {
  installTestNetworks,
  lookAt,
  writeEmptyRoom,
  writeFigureFootage,
} from "../src/main/background/testing/index.ts";
import { soundOf } from "../src/main/render/testing/decode.ts";
import { DEFAULT_REPLACE_PROMPT, type BackgroundEffect } from "../src/shared/background.ts";
import type { BackgroundStatus } from "../src/shared/media/background-jobs.ts";
import { PLAIN_PAGE, startOstrel, type Ostrel } from "./harness/index.ts";
import { card, StudioVideo } from "./studio/workspace.ts";

const ME = "assets/video/me.mp4";
const FORMAT = { id: "small", aspectRatio: "16:9", width: 384, height: 216 };
const BLUR: BackgroundEffect = { mode: "blur", blur: 100 };
const GREEN_BY_PLATE: BackgroundEffect = {
  mode: "replace",
  image: "assets/green.png",
  matte: { model: "bgmv2", plate: "assets/room.png" },
  look: { matchLight: 0 },
};

/** A video that shows the footage once for each clip, with the clip's own effect if it has one. */
async function footageVideo(app: Ostrel, frames: number, effects: (BackgroundEffect | null)[]) {
  installTestNetworks(app.userData);
  const clips = effects.map((effect, index) =>
    card(`take${index}`, {
      component: "../../components/Me.tsx",
      durationInFrames: frames,
      props: effect ? { _background: effect } : {},
    }),
  );
  const video = new StudioVideo(app, [{ id: "main", clips }]);
  video.write({ formats: [FORMAT] });
  video.component(
    "Me",
    `import { staticFile, Video } from "ostrel/media";
     export default () => <Video src={staticFile("${ME}")} style={{ width: "100%", height: "100%" }} />;`,
  );
  const file = (rel: string) => path.join(video.root, rel);
  await writeEmptyRoom(file("assets/room.png"));
  await sharp({ create: { ...FORMAT, channels: 3, background: "#00c800" } }).toFile(file("assets/green.png"));
  return Object.assign(video, { file });
}

const heard = <Payload>(page: Page, method: string) =>
  page.evaluate(
    (name) => window.heard.flatMap(([one, payload]) => (one === name ? [payload] : [])),
    method,
  ) as Promise<Payload[]>;

test("a playing preview changes to the composite, and the export shows the same", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await app.signIn();
  const video = await footageVideo(app, 24, [null]);
  await writeFigureFootage(video.file(ME), { seconds: 1, sound: true, variableRate: true });
  await video.open(page);
  await page.getByRole("button", { name: "Loop off" }).click();
  await page.getByRole("button", { name: "Play" }).click();
  const stageContrast = async () => {
    const shot = path.join(app.home, "stage.png");
    await page.frameLocator("iframe[title=Stage]").locator("video").screenshot({ path: shot });
    return (await lookAt(shot))[0]!.contrast;
  };
  await expect.poll(stageContrast).toBeGreaterThan(80);

  const problems = await page.evaluateHandle(() => {
    const seen: unknown[] = [];
    window.api.studio.onUpdate(({ diagnostics = [] }) => seen.push(...diagnostics));
    return seen;
  });
  await page.evaluate(([src, effect]) => window.api.background.setForFile("harbour", src, effect), [
    ME,
    BLUR,
  ] as const);
  const status = () =>
    page.evaluate(([src, effect]) => window.api.background.status(src, effect), [ME, BLUR] as const);
  await expect.poll(status, { timeout: 200_000 }).toMatchObject({ state: "ready" });
  await expect.poll(stageContrast).toSatisfy((contrast: number) => contrast > 0 && contrast < 50);
  await page.getByRole("button", { name: "Pause" }).click();
  expect(await problems.jsonValue()).toEqual([]);

  // A second clip whose composite isn't there yet.
  const [clip] = video.manifest.tracks[0]!.clips;
  const second = { ...clip!, id: "green", props: { _background: GREEN_BY_PLATE } };
  video.write({ tracks: [{ id: "main", clips: [clip!, second] }] });
  const output = path.join(app.home, "Harbour.mp4");
  app.answerDialogs(output);
  await page.evaluate(() => window.api.render.start("harbour", "small"));
  await page.getByText("Render complete").waitFor({ timeout: 200_000 });

  // The tiny network's matte leaves a trace of the blue room in the green.
  const folder = video.file(".ostrel/cache/background/composites");
  const composites = await Promise.all(fs.readdirSync(folder).map((name) => lookAt(path.join(folder, name))));
  const green = composites.map(([first]) => first!.behind).toSorted((a, b) => b[1]! - a[1]!)[0]!;
  expect(green).toEqual([0, 200, 0].map((level) => expect.closeTo(level, -1.2)));

  const frames = await lookAt(output);
  expect(frames).toHaveLength(48);
  for (const [index, frame] of frames.entries()) {
    if (index < 24) expect(frame.contrast).toBeLessThan(50);
    else expect(frame.behind).toEqual(green.map((level) => expect.closeTo(level, -1)));
    // Wherever the figure is, all of it is there.
    expect(frame.figureWidth).toBeCloseTo(0.205, 1.5);
  }
  expect([frames[0]!.figureAt, frames[22]!.figureAt]).toEqual([
    expect.closeTo(0.15, 1),
    expect.closeTo(0.4, 1),
  ]);
  expect(soundOf(output)(440, 1.2)).toBeGreaterThan(0.05);
});

test("what pages ask of backgrounds", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  await app.signIn();
  type Api = Window["api"]["background"];
  const ask = <Name extends Exclude<keyof Api, "onStatus">>(name: Name, ...args: unknown[]) =>
    page.evaluate(([method, sent]) => Reflect.apply(window.api.background[method], null, sent), [
      name,
      args,
    ] as [keyof Api, unknown[]]) as ReturnType<Api[Name]>;
  const video = await footageVideo(app, 20, [GREEN_BY_PLATE]);
  await writeFigureFootage(video.file(ME), { seconds: 4, fps: 5 });
  fs.copyFileSync(video.file(ME), video.file("assets/take..2.mp4"));

  expect(await ask("models")).toMatchObject([
    { id: "modnet", name: "Portrait", needsPlate: false, installed: true },
    { id: "bgmv2", needsPlate: true, installed: true },
  ]);
  app.answerDialogs(null, [video.file("assets/green.png")]);
  expect(await ask("pickImage")).toBeNull();
  await expect(ask("pickImage")).rejects.toThrow("No workspace is open in this window.");
  await page.evaluate((root) => window.api.workspace.open(root), video.root);
  app.answerDialogs([video.file("assets/green.png")]);
  expect(await ask("pickImage")).toBe("assets/images/green.png");

  for (const [[name, ...args], message] of [
    [["info", "assets/green.png"], "That isn't a video file."],
    [["info", "../me.mp4"], "Path is outside the workspace"],
    [["process", "assets/gone.mp4", null], "The footage file is missing."],
    [["still", ME, { mode: "replace" }, 0], "Choose a blur, or a background picture, first."],
    [["process", ME, { mode: "blur", matte: { model: "x" } }], 'Unknown matting model "x".'],
    [
      ["setForFile", "harbour", "assets/take..2.mp4", BLUR],
      "A background can't be saved for assets/take..2.mp4",
    ],
    [
      ["generate", "harbour", ME, { effect: { ...BLUR, matte: { model: "bgmv2" } } }],
      "needs a photo of the empty room",
    ],
  ] as const) {
    await expect(ask(name, ...args)).rejects.toThrow(message);
  }
  expect(await ask("info", ME)).toEqual({
    width: 192,
    height: 108,
    fps: 5,
    duration: 4,
    hdr: false,
    warnings: [],
  });
  expect(await ask("status", "assets/gone.mp4", { mode: "original" })).toBeNull();

  const off = { ...BLUR, enabled: false };
  expect(await ask("setForFile", "harbour", ME, off)).toEqual({ scenes: [], backgrounds: { [ME]: off } });
  expect(await ask("setForFile", "harbour", ME, { mode: "original" })).toEqual({ scenes: [] });
  expect(await ask("statuses")).toEqual([]);

  const folder = "assets/images/backgrounds/harbour";
  const saved = await Promise.all([
    ask("saveFrame", "harbour", ME, 0),
    ask("saveFrame", "harbour", ME, "abc"),
  ]);
  expect(saved.toSorted()).toEqual([`${folder}/empty-room-me-2.png`, `${folder}/empty-room-me.png`]);
  const generated = await ask("generate", "harbour", ME, {
    kind: "replace",
    prompt: " ",
    effect: { mode: "replace" },
  });
  expect(generated).toEqual({ image: `${folder}/background-me.png`, prompt: DEFAULT_REPLACE_PROMPT });
  expect(await heard(page, "onChanged")).toContainEqual({ paths: [generated.image], source: "user" });
  expect(await ask("still", ME, { mode: "replace", image: generated.image }, 1)).toMatchObject({
    exact: false,
  });

  // An export's job is spared when its workspace is left, and no other is.
  const output = path.join(app.home, "Harbour.mp4");
  app.answerDialogs(output);
  await page.evaluate(
    async ([src, effect]) => {
      const { background, render, workspace } = window.api;
      const started = new Promise((resolve) => background.onStatus(resolve));
      await render.start("harbour", "small");
      await started;
      await background.process(src, effect);
      await workspace.close();
    },
    [ME, BLUR] as const,
  );
  await expect
    .poll(async () => (await heard(page, "onStatus")).at(-1), { timeout: 200_000 })
    .toMatchObject({ state: "done" });
  const states = (await ask("statuses")).map(({ root, state }: BackgroundStatus) => [root, state]);
  expect(states).toEqual([
    [video.root, "ready"],
    [video.root, "cancelled"],
  ]);
  expect((await lookAt(output))[10]!.behind[1]).toBeGreaterThan(190);

  await page.evaluate((root) => window.api.workspace.open(root), video.root);
  const preview = await ask("preview", ME, GREEN_BY_PLATE, -3, 1);
  expect(preview).toMatchObject({ startSeconds: 0, seconds: 3 });
  expect(preview.matte).toMatch(
    /^qx-media:\/\/[\w-]+\/\.ostrel\/cache\/background\/previews\/\w{24}-0-matte\.mp4$/,
  );

  // An export names the footage whose background can't be made.
  fs.rmSync(video.file("assets/green.png"));
  app.answerDialogs(output);
  await page.evaluate(() => window.api.render.start("harbour", "small"));
  await expect
    .poll(async () => (await heard(page, "onStatus")).at(-1), { timeout: 200_000 })
    .toMatchObject({ state: "error", message: expect.stringContaining("The background of me.mp4 failed.") });

  // Quitting in the middle of a job leaves nothing behind.
  expect(await ask("process", ME, BLUR)).toMatchObject({ state: "queued" });
  await expect
    .poll(async () => (await ask("status", ME, BLUR))!.progress, { interval: 10 })
    .toBeGreaterThan(0);
  await app.quit();
  expect(fs.globSync(".ostrel/cache/background/**/*.tmp.*", { cwd: video.root })).toEqual([]);
});
