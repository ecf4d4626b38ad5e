/*
 * Makes one whole film as a person would, from signing in to the exported MP4, with the
 * assistant's stages approved one after another. Along the way one change is kept and another
 * undone, one section is recorded by hand, and footage with a blurred background is added. The
 * finished file is then decoded and compared with the script and the manifest: the start of each
 * scene is summed up from the clip lengths, and those times tell where to look for each voice and
 * how many frames to expect.
 */
import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { reply, toolCall } from "../local-service/index.ts";
import { installTestNetworks, lookAt, writeFigureFootage } from "../src/main/background/testing/index.ts";
import { probeMedia } from "../src/main/background/video-io/index.ts";
import { soundOf } from "../src/main/render/testing/decode.ts";
import type { VideoManifest } from "../src/shared/schema/manifest.ts";
import { startOstrel } from "./harness/index.ts";
import {
  DECODED_RATE,
  fakeDevices,
  finishNarration,
  recordSection,
  samplesOf,
  saveSection,
} from "./harness/narration.ts";

const ADA = "ada@example.com";
const FPS = 10;
/** The pitch of the fake microphone. */
const MICROPHONE_HERTZ = 220;

/** How much a film's sound from a second on is another sound, give or take 10 ms: 1 when it is nothing else. */
function likeness(sound: Float32Array, film: Float32Array, second: number): number {
  // `other` must be at least as long as `one`: a missing sample would turn the sum into NaN, and
  // the test would fail.
  const dot = (one: Float32Array, other: Float32Array) =>
    one.reduce((sum, value, index) => sum + value * other[index]!, 0);
  const slack = DECODED_RATE / 100;
  // Tries each start from 10 ms early to just under 10 ms late, one sample apart.
  const fits = Array.from({ length: 2 * slack }, (_, shift) => {
    const heard = film.subarray(Math.max(0, Math.round(second * DECODED_RATE) + shift - slack));
    const there = heard.subarray(0, sound.length);
    // Dividing by both strengths takes loudness out of the comparison: [1, 2] against [2, 4] gives
    // 10 / √(5 × 20) = 1. Other sound mixed in lowers the result.
    return dot(sound, there) / Math.sqrt(dot(sound, sound) * dot(there, there));
  });
  return Math.max(...fits);
}

test("one film, from signing in to the MP4", async () => {
  await using app = await startOstrel({ switches: fakeDevices() });
  const page = await app.window();
  const panel = page.getByRole("complementary", { name: "Assistant" });
  const tab = page.getByRole("tabpanel");
  // The assistant's panel and the tab can both hold a button of the same name, so `place` says
  // which one is meant.
  const button = (name: string, place = page.locator("body")) =>
    place.getByRole("button", { name, exact: true });
  const ask = async (text: string) => {
    await panel.getByRole("textbox", { name: "Message to the assistant" }).fill(text);
    await button("Send", panel).click();
  };
  /** Has the assistant do the stage, up to the card that asks for its approval. */
  const askFor = async (stage: string) => {
    await ask("Seas rise.");
    await button(`Approve ${stage}`, panel).waitFor();
  };
  const approve = (stage: string) => button(`Approve ${stage}`, tab).click();

  await page.getByLabel("Email").fill(ADA);
  await button("Continue").click();
  // This click waits for the code's fields, so the code is looked up only after it has been asked
  // for.
  await page.getByLabel("Digit 1 of 8").click();
  await page.keyboard.type(app.service.accounts.codeFor(ADA)!);
  await page.getByRole("checkbox").click();
  await button("Agree and continue").click();

  const root = app.folder("Films");
  const read = (file: string) => fs.readFileSync(path.join(root, "videos/tides", file), "utf8");
  app.answerDialogs([root]);
  await button("New workspace…").click();
  await page.getByLabel("Title", { exact: true }).fill("Tides");
  await page.getByLabel("Description").fill("Seas rise.");
  await page.getByRole("radio", { name: "Custom" }).click();
  await page.getByLabel("Width").fill("448");
  await page.getByLabel("Height").fill("252");
  await button("Use size").click();
  await button("Create video").click();
  await panel.getByPlaceholder("Ask about “Tides”…").waitFor();
  // Few frames make the export quick.
  await page.evaluate((fps) => window.api.videos.updateSettings("tides", { fps }), FPS);

  // One change is kept, and the next undone.
  await askFor("brief");
  await button("Keep", tab).click();
  // The region goes once the change is settled; only then is the brief read as the state that
  // undoing must return to.
  await panel.getByRole("region", { name: "Changed files" }).waitFor({ state: "detached" });
  const kept = read("brief.md");
  // The replies are laid out before the question is sent: first a call that changes the brief,
  // then the closing words.
  app.service.scriptTurn(reply(toolCall("update_brief", { video: "tides", tone: "Grim" })), reply("Darker."));
  await ask("Make it darker.");
  await panel.getByText("Darker.", { exact: true }).waitFor();
  // Without this check, a change that never reached the file would pass for one that was undone.
  expect(read("brief.md")).toContain("Grim");
  await button("Undo all").click();
  await expect.poll(() => read("brief.md")).toBe(kept);
  await approve("brief");

  // The last of the script's three sections is the person's own.
  await askFor("script");
  await button("Rachel", tab.getByRole("listitem").nth(2)).click();
  await page.getByRole("menuitem", { name: "Manual speaker" }).click();
  await page.getByLabel("Name").fill("Ada");
  await button("Use speaker").click();
  await button("Record narration", tab).last().click();
  const booth = await app.window("narration");
  await recordSection(app, booth, "Your turn.");
  await saveSection(booth);
  await finishNarration(booth);
  await booth.close();
  await approve("script");

  await askFor("storyboard");
  await approve("storyboard");

  const footage = path.join(app.home, "me.mp4");
  // One second at 10 frames a second: the ten frames that the last loop looks at.
  await writeFigureFootage(footage, { seconds: 1, fps: FPS });
  // This goes into the app's own data folder before the background is changed.
  installTestNetworks(app.userData);
  await askFor("media");
  app.answerDialogs([footage]);
  await button("Add media").click();
  await button("More actions for me").click();
  await page.getByRole("menuitem", { name: "Background…" }).click();
  await page.getByRole("radio", { name: "Blur" }).click();
  await page.getByRole("slider", { name: "Blur amount" }).press("End");
  await button("Apply").click();
  await approve("media");

  await askFor("video");
  await approve("video");
  await page.getByText("The video is signed off.").waitFor();
  const film = path.join(app.home, "Tides.mp4");
  // A save dialog is answered with one path, while the dialogs for opening above got a list.
  app.answerDialogs(film);
  await button("Render video").click();
  await page.getByRole("menuitem", { name: "448×252" }).click();
  await page.getByText("Render complete").hover({ timeout: 200_000 }); // A notice stays under the pointer.
  await button("Show in folder").click();
  await expect.poll(() => app.outside).toEqual([{ action: "reveal", target: film }]);
  expect((await probeMedia(film)).streams).toContainEqual(
    expect.objectContaining({ width: 448, height: 252 }),
  );

  // Three scenes, each as long as its section and a breath, and then the footage.
  const { sections } = await page.evaluate(() => window.api.videos.getScript("tides"));
  expect(sections.map(({ text }) => text)).toEqual(["This is Tides.", "Seas rise.", "Your turn."]);
  const { tracks }: VideoManifest = JSON.parse(read("video.json"));
  const heard = samplesOf(film);
  // Gets one entry more than there are sections. Clips of 25, 20 and 30 frames would give 0, 2.5,
  // 4.5 and 7.5, the last being the start of the footage.
  const starts = [0];
  for (const [index, { audio, durationSeconds, take }] of sections.entries()) {
    const seconds = tracks.at(-1)!.clips[index]!.durationInFrames / FPS;
    // With 0 digits, the lengths may differ by less than half a second.
    expect(seconds).toBeCloseTo(durationSeconds! + 0.4, 0);
    // The music is loud beside the synthetic voice; in a wrong place that voice comes to less than 0.1.
    const fit = likeness(samplesOf(path.join(root, audio!)), heard, starts[index]!);
    expect(fit).toBeGreaterThan(take ? 0.9 : 0.4);
    starts.push(starts[index]! + seconds);
  }
  const level = soundOf(film);
  // Looks for the microphone's pitch at four moments of the third scene. The strongest counts, so
  // the tone needn't sound at all of them.
  const recorded = [0.5, 0.6, 0.7, 0.8].map((second) => level(MICROPHONE_HERTZ, starts[2]! + second));
  expect(Math.max(...recorded)).toBeGreaterThan(0.1);

  const frames = await lookAt(film);
  // The footage adds its one second to the scenes: a start at 7.5 s would make 85 frames.
  expect(frames).toHaveLength(Math.round((starts[3]! + 1) * FPS));
  for (const { contrast, behind, figureWidth } of frames.slice(-FPS)) {
    expect(contrast).toBeLessThan(50);
    expect(behind[2]).toBeGreaterThan(120); // still the blue wall
    // 1.5 digits allow a difference of 10^−1.5 / 2, about 0.016, so the width must lie between
    // about 0.189 and 0.221.
    expect(figureWidth).toBeCloseTo(0.205, 1.5);
  }
});
