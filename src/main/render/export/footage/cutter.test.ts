import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { stillName } from "../../../../shared/render/media.ts";
import { runFfmpeg } from "../../ffmpeg/index.ts";
import { BARS_FILTER, barNumbers } from "../../testing/decode.ts";
import { FootageCutter, type FootageFile } from "./cutter.ts";

const folder = mkdtempSync(join(tmpdir(), "ostrel-cutter-"));
const input = join(folder, "bars.mp4");
const FRAMES = 120;

beforeAll(() =>
  runFfmpeg({
    args: ["-f", "lavfi", "-i", "color=black:s=220x32:r=30:d=4", "-vf", BARS_FILTER, "-crf", "10", input],
  }),
);
afterAll(() => rmSync(folder, { recursive: true }));

/** A use of the footage from one frame of the video to another, with the still that its first frame shows. */
const shown = (firstFrame: number, lastFrame: number, still: number): FootageFile => ({
  src: "assets/bars.mp4",
  input,
  startFromSeconds: 0,
  endAtSeconds: FRAMES / 30,
  playbackRate: 1,
  startFromFrame: firstFrame - still,
  firstFrame,
  lastFrame,
});

test.each<[string, FootageFile[]]>([
  ["plays on after it stood still", [shown(0, 4, 10), shown(5, 5, 14), shown(6, 6, 14), shown(7, 30, 15)]],
  [
    "stands still beside itself",
    [...Array.from({ length: 61 }, (_, frame) => shown(frame, frame, 20)), shown(0, 60, 10)],
  ],
  ["is in slow motion", Array.from({ length: 30 }, (_, part) => shown(part * 2, part * 2 + 1, part))],
  ["goes back to its beginning", [shown(0, 20, 90), shown(21, 40, 0)]],
])("shows the right still of footage that %s", async (_, uses) => {
  await using cutter = new FootageCutter(uses, { fps: 30, address: "qx-render://test" });
  const name = join(folder, "still");
  const wanted: number[] = [];
  for (let frame = 0; frame <= Math.max(...uses.map(({ lastFrame }) => lastFrame)); frame++) {
    const [{ basePath } = { basePath: "" }] = Object.values(await cutter.stillsAt(frame));
    for (const { startFromFrame } of uses.filter(
      (each) => each.firstFrame <= frame && frame <= each.lastFrame,
    )) {
      const still = frame - startFromFrame;
      const picture = cutter.find(`${basePath.slice("qx-render://test/".length)}/${stillName(still)}`);
      writeFileSync(`${name}-${stillName(wanted.length)}`, picture!);
      wanted.push(still);
    }
    cutter.release(frame);
  }
  expect(barNumbers(`${name}-frame-%06d.jpg`).slice(0, wanted.length)).toEqual(wanted);
});
