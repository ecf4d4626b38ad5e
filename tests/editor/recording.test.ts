/*
 * Records narration in the booth with fake devices and checks both the window and the files it
 * leaves. The first test goes all the way with two sections, one of them filmed, and compares the
 * finished sound and picture with the lengths expected from the cuts. The second closes the window
 * right after a stop, and the third repeats a short recording with key presses alone, by passing
 * its own `Press` to the harness's steps.
 */
import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startOstrel } from "../harness/index.ts";
import {
  brightnessOf,
  DECODED_RATE,
  fakeDevices,
  finishNarration,
  openBooth,
  recordedFor,
  recordSection,
  samplesOf,
  saveSection,
  type Press,
} from "../harness/narration.ts";

/**
 * The peak looks at positive samples only. The spread passes each sample as an argument, which
 * suits takes of a few seconds; a long one would exceed the engine's limit.
 */
function decodeSound(file: string) {
  const samples = samplesOf(file);
  return { seconds: samples.length / DECODED_RATE, peak: Math.max(...samples) };
}

/**
 * Words of the transcript and ordinary controls are both buttons, so this finds either by its
 * exact name.
 */
const word = (booth: Page, name: string) => booth.getByRole("button", { name, exact: true });

test("two sections are recorded, one with the camera, cut and finished; the files hold what the window showed", async () => {
  await using app = await startOstrel({ switches: fakeDevices() });
  const { booth, root, sections } = await openBooth(app, ["Leaves eat light.", "Sugar comes out."]);
  await booth.getByText("Good level").first().waitFor();
  // The text has one filler, "Um", and one pause, "…", which is why both buttons below count (1).
  // Three words remain.
  await recordSection(app, booth, "Um, leaves … eat light.");
  await word(booth, "Remove all fillers (1)").click();
  await word(booth, "Shorten pauses (1)").click();
  await booth.getByRole("slider", { name: "Trim end" }).press("ArrowLeft");
  await booth.getByText("3 words · 0:02").waitFor();
  await saveSection(booth);

  await booth.getByRole("switch", { name: "Record video" }).click();
  await booth.getByText("Camera on").waitFor();
  await recordSection(app, booth, "Sugar goes comes out.");
  await word(booth, "goes").click();
  await saveSection(booth);
  await booth.getByText("2 of 2 sections done").waitFor();
  await booth.getByRole("navigation").getByText("Leaves eat light.").click();
  await booth.getByRole("main").getByText("Saved", { exact: true }).waitFor();

  await finishNarration(booth);
  await booth.getByRole("switch", { name: /voice-training file/ }).click();
  await word(booth, "Make voice-training file").click();
  await booth.getByText("No clipping").waitFor();

  // The words with what is left of the silences: 0.05 before, 0.5 and 0.1 between, 0.39 after; cut at frames.
  const lengths = [1.94, 53 / 30];
  const finished = await sections();
  expect(finished.map(({ text }) => text)).toEqual(["Leaves eat light.", "Sugar comes out."]);
  for (const [index, { audio, durationSeconds }] of finished.entries()) {
    const { seconds, peak } = decodeSound(path.join(root, audio!));
    // The tolerance is a little more than one frame of 1/30 s.
    expect(Math.abs(durationSeconds! - lengths[index]!)).toBeLessThan(0.04);
    expect(seconds).toBeCloseTo(durationSeconds!, 1);
    expect(peak).toBeGreaterThan(0.1);
  }
  const frames = brightnessOf(path.join(root, finished[1]!.take!.video!)).length;
  // The filmed section is a whole number of frames long: 53 / 30 s must give 53 pictures, or sound
  // and picture would end apart.
  expect(frames).toBe(Math.round(finished[1]!.durationSeconds! * 30));
  expect(fs.readdirSync(path.join(root, ".ostrel/tmp/narration"))).toEqual([]);

  // An edit that still waits when the window closes is saved.
  await booth.getByRole("navigation").getByText("Sugar comes out.").click();
  // The click and the closing run in one script. As two steps from the test they would leave time
  // for the edit to be saved in the ordinary way.
  await word(booth, "Sugar").evaluate((button: HTMLElement) => {
    button.click();
    void window.api.app.closeWindow();
  });
  const session = () =>
    JSON.parse(fs.readFileSync(path.join(root, "videos/demo/narration/session.json"), "utf8"));
  // Positions in the transcript "Sugar goes comes out.": 1 was cut earlier, and 0 just now.
  await expect.poll(() => session().sections.s1.edits.removed).toEqual([0, 1]);
});

test("a take is saved when its window closes right after the stop", async () => {
  await using app = await startOstrel({ switches: fakeDevices() });
  const { booth } = await openBooth(app, ["Hello world."]);
  await word(booth, "Start recording").click();
  await recordedFor(booth, 2);
  // The audio thread never answers, and the wait for it never ends: no upload follows by itself.
  await booth.evaluate("MessagePort.prototype.postMessage = window.setTimeout = () => {}");
  await word(booth, "Stop recording").click();
  // With `runBeforeUnload` the page's own handlers for leaving still run. The booth can't be asked
  // afterwards, so the editor's window reads the state.
  await booth.close({ runBeforeUnload: true });
  const editor = await app.window();
  const step = async () => (await editor.evaluate(() => window.api.narration.snapshot("demo"))).steps[0];
  await expect.poll(step).toMatchObject({ state: "recorded" });
});

const byKeyboard: Press = async (control) => {
  const { keyboard } = control.page();
  // Focus is checked before each Tab, so a control that already has it is pressed at once. Tab can
  // go round for ever, hence the limit.
  for (let presses = 0; presses < 60; presses++) {
    if (await control.evaluate((element) => element === document.activeElement))
      return keyboard.press("Enter");
    await keyboard.press("Tab");
  }
  throw new Error(`The keyboard doesn't reach ${control}.`);
};

test("a section is recorded, cut and finished by keyboard alone", async () => {
  await using app = await startOstrel({ switches: fakeDevices() });
  const { booth, sections } = await openBooth(app, ["Hello world."]);
  await recordSection(app, booth, "Hello sorry world.", byKeyboard);
  await byKeyboard(word(booth, "sorry"));
  await saveSection(booth, byKeyboard);
  await finishNarration(booth, byKeyboard);
  // The window may be gone before the key is up.
  await byKeyboard(word(booth, "Done")).catch(() => {});
  // Only the editor's window may be left.
  await expect.poll(() => app.windowCount()).toBe(1);
  expect(await sections()).toMatchObject([
    { text: "Hello world.", take: { masteredAt: expect.any(String) } },
  ]);
});
