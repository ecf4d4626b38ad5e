import { expect, test } from "vitest";
import { allClipPlacementsFromManifest } from "../../../src/shared/schema/browser.ts";
import { openPage, type OpenPageOptions } from "../../testing/index.ts";

/** So wide that the 40 seconds of the sample video take one pixel a frame. */
const ONE_TO_ONE = { width: 1442, height: 620 };

async function open(hash = "", options: OpenPageOptions = {}) {
  const page = await openPage({
    module: "studio/timeline/timeline.page.tsx",
    hash,
    size: ONE_TO_ONE,
    answers: { "studio:save": () => ({ ok: true }), "videos:updateUIState": () => {} },
    ...options,
  });
  const timeline = page.getByRole("region", { name: "Timeline" });
  const clip = (name: string) => timeline.getByRole("button", { name, exact: true });
  return {
    page,
    timeline,
    clip,
    selected: () => page.getByRole("status").textContent(),
    /** Track, first frame and length of a clip, as the editor has them. */
    async placeOf(id: string) {
      const manifest = await page.evaluate(() => window.editor.state.manifest);
      const { trackId, from, durationInFrames } = allClipPlacementsFromManifest(manifest).find(
        ({ clip }) => clip.id === id,
      )!;
      return [trackId, from, durationInFrames];
    },
    /** Takes hold of a clip in its middle or at an end, and moves the pointer by so many pixels. */
    async grab(name: string, by: [x: number, y: number], part: "middle" | "start" | "end" = "middle") {
      const ends = timeline.getByRole("group", { name, exact: true });
      const target = part === "middle" ? clip(name) : ends.getByRole("separator", { name: `Trim ${part}` });
      await clip(name).hover();
      const box = (await target.boundingBox())!;
      const [x, y] = [Math.round(box.x + box.width / 2), Math.round(box.y + box.height / 2)];
      await page.mouse.move(x, y);
      await page.mouse.down();
      await page.mouse.move(x + by[0] / 2, y + by[1] / 2);
      await page.mouse.move(x + by[0], y + by[1]);
    },
  };
}

const LANE = 64;

test("moves and trims clips against their neighbours", async () => {
  const { page, grab, placeOf } = await open();
  const drag = async (
    ...[id, name, by, part, alt]: [string, string, [number, number], ("start" | "end")?, boolean?]
  ) => {
    if (alt) await page.keyboard.down("Alt");
    await grab(name, by, part);
    await page.mouse.up();
    if (alt) await page.keyboard.up("Alt");
    const place = await placeOf(id);
    // Each drag is one step.
    await page.evaluate(() => window.editor.undo());
    expect(await page.evaluate(() => window.editor.state.canUndo)).toBe(false);
    return place;
  };
  expect({
    "into the open": await drag("title", "Title card", [200, 0]),
    "snapping to a neighbour": await drag("gulls", "Gulls", [-115, 0]),
    "not snapping with Alt": await drag("gulls", "Gulls", [-115, 0], undefined, true),
    "into a gap of another lane": await drag("title", "Title card", [872, LANE]),
    "above all lanes": await drag("boats", "Boats leaving", [300, -1.6 * LANE]),
    "onto a neighbour": await drag("voice-3", "voice-3", [-300, 0]),
    "end up to the next clip": await drag("nets", "Mending nets", [200, 0], "end"),
    "end past the start": await drag("title", "Title card", [-500, 0], "end"),
    "start up to the clip before": await drag("gulls", "Gulls", [-300, 0], "start"),
  }).toEqual({
    "into the open": ["titles", 230, 120],
    "snapping to a neighbour": ["footage", 900, 180],
    "not snapping with Alt": ["footage", 905, 180],
    "into a gap of another lane": ["footage", 900, 120],
    "above all lanes": ["titles", 300, 300],
    "onto a neighbour": ["narration", 720, 240],
    "end up to the next clip": ["footage", 660, 360],
    "end past the start": ["titles", 30, 1],
    "start up to the clip before": ["footage", 900, 300],
  });
});
