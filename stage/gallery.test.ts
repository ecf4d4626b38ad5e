import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ffmpegPath } from "../src/main/render/ffmpeg/programs.ts";
import { starterComponents } from "../src/main/workspace/documents/index.ts";
import { GALLERY } from "./testing/gallery.ts";
import { LANDSCAPE, PORTRAIT, StageSite, video } from "./testing/stage-site.ts";

const STARTERS = { TitleCard: 20, LowerThird: 20 };
const SHOWN = [
  ...Object.entries(GALLERY).map(([name, { frame }]) => ({ name, frame })),
  ...Object.entries(STARTERS).map(([name, frame]) => ({ name, frame })),
];
const COLUMNS = 4;
const PHOTO = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="400">
  <rect width="600" height="400" fill="#8ecae6" /><circle cx="430" cy="120" r="70" fill="#ffb703" />
  <path d="M0 400 L0 260 L180 140 L360 300 L470 230 L600 330 L600 400" fill="#386641" /></svg>`;
const FRAMES = 40;

let site: StageSite;
beforeAll(async () => {
  site = await StageSite.open();
  for (const [path, text] of Object.entries(starterComponents())) await site.write(path, text);
  for (const [name, { source }] of Object.entries(GALLERY))
    await site.write(`components/${name}.tsx`, source);

  const font = "@fontsource/radio-canada-big/files/radio-canada-big-latin-400-normal.woff2";
  await site.write("assets/own.woff2", await readFile(join(import.meta.dirname, "../node_modules", font)));
  await site.write("assets/photo #1.png", await sharp(Buffer.from(PHOTO)).png().toBuffer());
  const film = ["testsrc2=s=640x360:r=30:d=4", "sine=d=4"].flatMap((source) => ["-f", "lavfi", "-i", source]);
  const output = ["-pix_fmt", "yuv420p", site.file("assets/film.mp4")];
  execFileSync(ffmpegPath(), ["-v", "error", "-y", ...film, ...output]);
});
afterAll(() => site[Symbol.asyncDispose]());

/** To renew the stored pictures after a wanted change, delete them and run this once. */
test.each([LANDSCAPE, PORTRAIT])("draws the gallery in $aspectRatio as ever", async (format) => {
  const clips = SHOWN.map(({ name }) => ({ component: `components/${name}.tsx`, frames: FRAMES }));
  await using stage = await site.render(await site.message(video([clips], [format])));
  const [width, height] = [format.width / 8, format.height / 8];
  const cells = SHOWN.map((_, index) => ({
    left: (index % COLUMNS) * width,
    top: Math.floor(index / COLUMNS) * height,
  }));
  const pictures: Buffer[] = [];
  for (const [index, { frame }] of SHOWN.entries()) {
    const picture = sharp(await stage.frame(index * FRAMES + frame));
    pictures.push(await picture.resize(width, height).removeAlpha().png().toBuffer());
  }

  const stored = join(import.meta.dirname, `testing/gallery-${format.id}.png`);
  if (!existsSync(stored)) {
    const rows = Math.ceil(SHOWN.length / COLUMNS);
    await sharp({
      create: { width: COLUMNS * width, height: rows * height, channels: 3, background: "#fff" },
    })
      .composite(pictures.map((input, index) => ({ input, ...cells[index]! })))
      .png({ compressionLevel: 9 })
      .toFile(stored);
    throw new Error(`Look at ${stored}, which was missing and has been drawn.`);
  }

  const changed: string[] = [];
  for (const [index, { name }] of SHOWN.entries()) {
    const before = sharp(stored).extract({ ...cells[index]!, width, height });
    const [drawn, expected] = await Promise.all(
      [sharp(pictures[index]), before].map((image) => image.removeAlpha().raw().toBuffer()),
    );
    const difference = drawn!.reduce((sum, value, at) => sum + Math.abs(value - expected![at]!), 0);
    if (difference / drawn!.length > 2) changed.push(name);
  }
  expect(changed).toEqual([]);
});
