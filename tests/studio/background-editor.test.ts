import type { Locator } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import { startOstrel } from "../harness/index.ts";
import { editClipBackground } from "./footage.ts";

test("a clip gets a generated background, which is judged in motion and then plays on the stage", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  const { video, editor } = await editClipBackground(app, page, { seconds: 2, fps: 10, moves: false });
  const button = (name: string) => editor.getByRole("button", { name, exact: true });
  /** The filmed wall is blue and green; the local service's picture is purple in its bottom right corner. */
  const isReplaced = async (picture: Locator) => {
    const pixels = await sharp(await picture.screenshot())
      .resize(10, 10, { fit: "fill" })
      .removeAlpha()
      .raw()
      .toBuffer();
    const [red, green] = pixels.subarray(88 * 3);
    return red! > green!;
  };

  await editor.getByText("00:00.50 / 00:02.00").waitFor();
  await editor.getByRole("radio", { name: "Enhance" }).click();
  await button("Generate").click();
  await button("Accept").waitFor();
  await editor.getByLabel("This frame with the new background").waitFor();
  await button("Preview 8 s of motion").click();
  await editor.getByText("Processed exactly as export · 00:00.50–00:02.00").waitFor({ timeout: 200_000 });

  // The menu's Undo and Redo are the draft's, too.
  await app.choose("Edit", "Undo");
  await editor.getByText("No picture yet", { exact: true }).waitFor();
  await app.choose("Edit", "Redo");
  await button("Back to frames").waitFor();

  const stage = page.frameLocator("iframe[title=Stage]").locator("video");
  await button("Apply").click();
  await editor.waitFor({ state: "detached" });
  await expect
    .poll(() => video.manifest.tracks[0]!.clips[0]!.props)
    .toMatchObject({
      _background: {
        mode: "enhance",
        image: "assets/images/backgrounds/harbour/enhanced-me.png",
        generation: { kind: "enhance", tier: "high", referenceTime: 0.5 },
      },
    });
  await page.getByText("Processed. Preview and export show it.").waitFor({ timeout: 200_000 });
  await page.getByRole("button", { name: "Play" }).click();
  await expect.poll(() => isReplaced(stage)).toBe(true);

  // Another program takes the video's last clip away under the editor.
  await page.getByRole("button", { name: "Edit background…" }).click();
  await editor.getByRole("radio", { name: "Blur" }).click();
  video.write({ tracks: [{ id: "main", clips: [] }] });
  await page.getByText("Select a clip to edit").waitFor({ state: "attached" });
  await button("Apply").click();
  await page.getByText("That clip is no longer in the video").waitFor();
  await button("Cancel").click();
  await page.getByRole("button", { name: "Start blank" }).waitFor();
  expect(video.titles()).toEqual([]);
});
