import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { stillName } from "../../../../shared/render/media.ts";
import { probeVideo } from "../../../background/video-io/index.ts";
import { runFfmpeg } from "../../ffmpeg/index.ts";
import { BARS_FILTER, barNumbers } from "../../testing/decode.ts";
import { cutStills, type FootageStretch } from "./stills.ts";

const folder = mkdtempSync(join(tmpdir(), "ostrel-stills-"));
const FRAMES = 120;
/** Seconds between pictures of footage whose rate varies. */
const varying = (frame: number) => frame / 30 + (frame % 7) / 300 + (frame > 50 ? 1.5 : 0);

/** Cuts into a folder, and returns how many stills there are. */
async function extractFrames({ outDir, ...stretch }: FootageStretch & { outDir: string }): Promise<number> {
  mkdirSync(outDir, { recursive: true });
  let count = 0;
  for await (const still of cutStills(stretch)) writeFileSync(join(outDir, stillName(count++)), still);
  return count;
}

const make = (name: string, rate: string, ...filters: string[]) =>
  runFfmpeg({
    args: [
      ...["-f", "lavfi", "-i", `color=black:s=220x32:r=${rate}`, "-frames:v", String(FRAMES)],
      ...[
        "-vf",
        [BARS_FILTER, ...filters].join(","),
        "-fps_mode",
        "passthrough",
        "-enc_time_base",
        "1:30000",
      ],
      join(folder, name),
    ],
  });

beforeAll(() =>
  Promise.all([
    make("24.mkv", "24"),
    make("25.mp4", "25"),
    make("29.97.mov", "30000/1001"),
    make("60.mp4", "60"),
    make("varying.mp4", "30", "settb=1/30000", "setpts='(N/30+mod(N,7)/300+gt(N,50)*1.5)/TB'"),
  ]),
);
afterAll(() => rmSync(folder, { recursive: true }));

const even = (rate: number) => (frame: number) => frame / rate;
test.each<[string, number, number, number, (frame: number) => number]>([
  ["24.mkv", 0, 1, 30, even(24)],
  ["24.mkv", 1.03, 1.5, 30, even(24)],
  ["25.mp4", 0.5, 0.5, 30, even(25)],
  ["29.97.mov", 0, 1, 30, even(30000 / 1001)],
  ["29.97.mov", 1, 1, 30000 / 1001, even(30000 / 1001)],
  ["60.mp4", 0.51, 1, 30, even(60)],
  ["varying.mp4", 0, 1, 30, varying],
  ["varying.mp4", 2.5, 0.8, 25, varying],
])(
  "%s, from second %d at speed %d, gives each frame the picture that is on then",
  async (name, startFromSeconds, playbackRate, fps, time) => {
    const outDir = join(folder, `${name}-${startFromSeconds}-${playbackRate}-${fps}`);
    const frameCount = 40;
    const stretch = { input: join(folder, name), outDir, fps, startFromSeconds, playbackRate, frameCount };
    expect(await extractFrames(stretch)).toBe(frameCount);
    const shownAt = (second: number) => {
      let frame = 0;
      while (frame + 1 < FRAMES && time(frame + 1) <= second + 1e-6) frame++;
      return frame;
    };
    const expected = Array.from({ length: frameCount }, (_, still) =>
      shownAt(startFromSeconds + (still / fps) * playbackRate),
    );
    expect(barNumbers(join(outDir, "frame-%06d.jpg"))).toEqual(expected);
  },
);

test("holds the last picture of footage that has ended", async () => {
  const outDir = join(folder, "past");
  const past = { input: join(folder, "25.mp4"), outDir, fps: 30, startFromSeconds: 60, playbackRate: 1 };
  expect(await extractFrames({ ...past, frameCount: 20 })).toBe(1);
  expect(barNumbers(join(outDir, "frame-%06d.jpg"))).toEqual([FRAMES - 1]);
});

test("widens footage whose pixels aren't square, as players do", async () => {
  const [input, outDir] = [join(folder, "wide.mp4"), join(folder, "wide")];
  const lavfi = ["-f", "lavfi", "-i", "color=red:s=144x108:d=1", "-vf", "setsar=4/3"];
  await runFfmpeg({ args: [...lavfi, input] });
  await extractFrames({ input, outDir, fps: 30, startFromSeconds: 0, playbackRate: 1, frameCount: 1 });
  expect(await probeVideo(join(outDir, "frame-000000.jpg"))).toMatchObject({ width: 192, height: 108 });
});

test.each([
  ["bt709", "tv", "yuv420p", "64x36"],
  ["bt709", "pc", "yuvj420p", "64x36"],
  ["bt709", "tv", "yuv444p", "63x35"],
  ["bt2020nc", "tv", "yuv422p10le", "64x36"],
  ["smpte170m", "tv", "yuv420p", "64x36"],
])("keeps the colours of footage in %s, range %s, %s, %s", async (matrix, range, pixels, size) => {
  const outDir = join(folder, `${matrix}-${pixels}`);
  const input = `${outDir}.mp4`;
  const convert = `scale=out_color_matrix=${matrix.replace("nc", "")}:out_range=${range},format=${pixels}`;
  const orange = ["-f", "lavfi", "-i", `color=0xE07020:s=${size}:d=0.1,format=rgb24`, "-vf", convert];
  await runFfmpeg({ args: [...orange, "-colorspace", matrix, "-color_range", range, "-qp", "0", input] });
  await extractFrames({ input, outDir, fps: 30, startFromSeconds: 0, playbackRate: 1, frameCount: 1 });
  const still = await sharp(join(outDir, "frame-000000.jpg")).raw().toBuffer();
  for (const [index, level] of [0xe0, 0x70, 0x20].entries()) {
    expect(Math.abs(still[index]! - level)).toBeLessThan(4);
  }
});

test("leaves out the gamma of see-through footage, which browsers would follow", async () => {
  const input = join(folder, "see-through.mov");
  const named = "format=yuva444p10le,setparams=color_primaries=bt709:color_trc=bt709";
  await runFfmpeg({
    args: ["-f", "lavfi", "-i", "color=red:s=64x36:d=0.1", "-vf", named, "-c:v", "prores_ks", input],
  });
  const stretch = { input, fps: 30, startFromSeconds: 0, playbackRate: 1, frameCount: 1 };
  for await (const still of cutStills(stretch)) {
    expect(["PNG", "gAMA"].map((name) => still.includes(name))).toEqual([true, false]);
  }
});

test("says which file it can't read", async () => {
  const input = join(folder, "missing.mp4");
  const stretch = { input, outDir: folder, fps: 30, startFromSeconds: 0, playbackRate: 1, frameCount: 1 };
  await expect(extractFrames(stretch)).rejects.toThrow("missing.mp4");
});
