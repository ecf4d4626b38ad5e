/*
 * Drives the finish screen in an opened window whose bridge the tests control. The first test
 * holds requests back and answers them in the wrong order, then cancels a running job. The second
 * answers at once from a small list of presets and checks that playback survives every change made
 * to them. Both read the address of the audio source or request, as its version tells one render
 * from another.
 */
import { expect, test } from "vitest";
import { CLEANUP_DEFAULTS } from "../../../src/shared/narration/cleanup.ts";
import { withPreset, withRenamedPreset, type SavedPreset } from "../../../src/shared/narration/presets.ts";
import { snapshot, step } from "../testing/fixtures.ts";
import { openWindow } from "../testing/open-window.ts";

/**
 * A section that is done gives the preview something to offer and enables the finish button.
 */
const SAVED = snapshot([step("a", "done")]);

test("only the newest preview counts, and a cancelled finish says nothing", async () => {
  // With a controlled clock the test can step over the preview's render delay.
  const page = await openWindow(SAVED, { clock: true });
  const { bridge } = page;
  // Held requests stay open until the test answers them, so two can be pending at once.
  const previews = bridge.hold("narration:previewCleanup");
  const turn = (name: string) => page.getByRole("slider", { name }).press("ArrowUp");
  const source = () => page.locator("audio").getAttribute("src");
  // The wait for the request starts before the click, or a request sent at once could be missed.
  // The full address is returned so that it can be compared before and after mastering.
  const playInOverview = async () => {
    await page.button(/Recording progress/).click();
    const request = page.waitForRequest(/a\.wav/);
    await page.button("Play").click();
    return (await request).url();
  };
  const beforeMastering = await playInOverview();

  await page.getByRole("main").getByRole("button", { name: "Finish narration" }).click();
  await page.shows("Updating…");
  // Exactly the render delay, so the first request leaves before either dial is turned.
  await page.clock.runFor(350);
  // Both turns fall within one delay and lead to a single request that carries both values.
  await turn("Clarity");
  await turn("Evenness");
  await page.clock.runFor(400);
  const [older, newer] = [await previews(), await previews()];
  expect(newer.args[2]).toMatchObject({ clarity: 0.5, evenness: 1 });
  newer.answer({ original: "a.wav", cleaned: "a.wav", version: "new" });
  // The older answer comes last and would replace the newer one if the order of arrival decided.
  older.answer({ original: "a.wav", cleaned: "a.wav", version: "old" });
  await bridge.settled();
  expect(await source()).toMatch(/\?v=new$/);

  const finishes = bridge.hold("narration:finish");
  await page.getByRole("main").getByRole("button", { name: "Finish narration" }).click();
  const finish = await finishes();
  const job = { slug: "trip", job: "finish" } as const;
  // Progress that says running turns the main button into Cancel; the fraction 0.4 is shown as
  // 40%.
  await bridge.push("narration:progress", {
    ...job,
    state: "running",
    step: "cleanup",
    done: 0,
    total: 1,
    fraction: 0.4,
  });
  await page.shows("40%");
  await page.button("Cancel").click();
  await bridge.received("narration:cancelFinish");
  // The cancellation comes back twice, as an error in the progress and as the failed request
  // below. Neither may put its message on the screen.
  await bridge.push("narration:progress", { ...job, state: "error", message: "Cancelled" });
  finish.fail("Cancelled");
  await bridge.settled();
  // Gives a message that appears with a delay the time to show before the count.
  await page.clock.runFor(1000);
  expect(await page.getByText("Cancelled").count()).toBe(0);
  // Starting and cancelling the job asked for no further preview.
  expect(bridge.requests("narration:previewCleanup")).toHaveLength(2);

  // The mastered section still plays from a file of the same name, so its address has to differ
  // for the new sound to be fetched.
  await page.change(snapshot([step("a", "done", { mastered: true })], { finishedAt: "now" }));
  expect(await playInOverview()).not.toBe(beforeMastering);
});

test("presets are saved, updated, renamed and deleted while the preview goes on playing", async () => {
  // The save and rename answers write to this list, so each one builds on the result of the one
  // before.
  let saved: SavedPreset[] = [];
  // Goes up with each render, so every answer brings a new source and the player really has to
  // carry on across it.
  let version = 0;
  const page = await openWindow(snapshot([step("a", "done", { seconds: 200 })]), {
    answers: {
      "narration:cleanupPresets": () => ({ saved }),
      "narration:previewCleanup": () => ({ original: "a.wav", cleaned: "a.wav", version: String(++version) }),
      "narration:saveCleanupPreset": ({ id, name = "", settings }) => {
        const next = withPreset(saved, { id, name, settings }, new Date());
        return { id: next.id, state: { saved: (saved = next.saved) } };
      },
      "narration:renameCleanupPreset": (id, name) => ({
        saved: (saved = withRenamedPreset(saved, id, name, new Date())),
      }),
      "narration:deleteCleanupPreset": () => ({ saved: [] }),
    },
  });
  await page.button("Finish narration").first().click();
  await page.button("Play").click();
  await page.button("Pause").waitFor();
  // Far enough in that a restart from 0 would show in the last check.
  await page.locator("audio").evaluate((audio: HTMLAudioElement) => void (audio.currentTime = 100));

  await page.button(/^Output/).click();
  await page.getByRole("radio", { name: "Peak" }).click();
  await page.shows("Modified");
  await page.button("Save as preset").click();
  // Nothing is saved yet, so there is no preset to update.
  expect(await page.button(/^Update/).count()).toBe(0);
  await page.getByLabel("Name").fill(" Attic ");
  await page.keyboard.press("Enter");
  await page.button("Attic").waitFor();
  await page.getByRole("slider", { name: "Peak level" }).press("Home");
  await page.button("Save as preset").click();
  await page.button("Update “Attic”").click();
  await page.button("Attic").click();
  // The array must match in length too: the update has to replace the one preset, not add a
  // second. The name is expected without the spaces typed around it.
  expect(saved).toMatchObject([
    { name: "Attic", settings: { ...CLEANUP_DEFAULTS, levelBy: "peak", peakTarget: -6 } },
  ]);

  await page.button("More for Attic").click();
  await page.menuItem("Rename…").click();
  await page.getByLabel("Name", { exact: true }).fill("Cellar");
  await page.button("Rename").click();
  await page.getByRole("dialog", { name: "Rename preset" }).waitFor({ state: "detached" });
  await page.button("Cellar").click();
  await page.button("More for Cellar").click();
  await page.menuItem("Delete…").click();
  await page.button("Delete preset").click();
  // With its preset deleted, the choice has nothing to be reset to.
  await page.button("Custom").waitFor();
  expect(await page.button("Reset").count()).toBe(0);

  // The source is no longer the first render, it still plays, and it didn't begin again.
  await page.waitForFunction(() => {
    const { src, paused, currentTime } = document.querySelector("audio")!;
    return !src.endsWith("v=1") && !paused && currentTime >= 100;
  });
});
