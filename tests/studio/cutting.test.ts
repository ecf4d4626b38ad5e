import { expect, test } from "vitest";
import { clipPlacements } from "../../src/shared/schema/index.ts";
import { startOstrel } from "../harness/index.ts";
import { card, StudioVideo } from "./workspace.ts";

test("clips that are moved and trimmed by hand lie there in the video's file", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await app.signIn();
  const video = new StudioVideo(app, [
    { id: "main", clips: [card("one"), card("two"), card("three", { gapBeforeFrames: 120 })] },
    { id: "above", clips: [card("title", { gapBeforeFrames: 60 })] },
  ]);
  await video.open(page);
  const clip = (id: string) => page.getByRole("button", { name: id, exact: true });

  /** Takes hold of the clip and moves it by so many frames and lanes. */
  const drag = async (id: string, frames: number, { lanes = 0, end = false } = {}) => {
    // Waits until the view has settled on the length that the last drag has left.
    await clip(id).hover();
    const pixelsPerFrame = ((await clip("one").boundingBox())!.width + 1) / 90;
    const ends = page.getByRole("group", { name: id, exact: true });
    const box = (await (end ? ends.getByLabel("Trim end") : clip(id)).boundingBox())!;
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + frames * pixelsPerFrame, y + lanes * 64, { steps: 5 });
    await page.mouse.up();
  };
  const places = () =>
    clipPlacements(video.manifest).map((placement) => [
      placement.trackId,
      placement.clip.id,
      placement.from,
      placement.durationInFrames,
    ]);

  await drag("three", -116);
  await drag("title", 213, { lanes: 1 });
  await drag("two", 500, { end: true });
  await drag("title", -30, { end: true });
  await expect.poll(places).toEqual([
    ["main", "one", 0, 90],
    ["main", "two", 90, 90],
    ["main", "three", 180, 90],
    ["main", "title", 270, 60],
  ]);
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect.poll(places).toContainEqual(["above", "title", 60, 90]);
});
