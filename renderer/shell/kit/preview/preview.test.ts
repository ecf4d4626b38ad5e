import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { openPage, type Answers } from "../../../testing/index.ts";
import { previewKindFor } from "./preview-kind.ts";

const files: Record<string, Uint8Array> = {
  "assets/broken.mov": new Uint8Array(9),
  "assets/broken.mp3": new Uint8Array(9),
};

beforeAll(() => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-preview-"));
  const make = (name: string, ...input: string[]) => {
    execFileSync("ffmpeg", ["-v", "error", ...input, join(folder, name)]);
    files[`assets/${name}`] = readFileSync(join(folder, name));
  };
  // Long enough not to end by itself before it is paused.
  const tone = ["-f", "lavfi", "-i", "sine=f=440:r=8000:d=50,volume='lt(t,25)':eval=frame"];
  const picture = ["-f", "lavfi", "-i", "testsrc=s=320x180:r=1:d=50"];
  try {
    make("tone.wav", ...tone);
    make("clip.webm", ...picture, ...tone, "-c:v", "libvpx", "-c:a", "libopus", "-shortest");
    make("still.png", ...picture, "-frames:v", "1");
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test("a file is played, sought and shown as a waveform", async () => {
  const asked: string[] = [];
  const answers: Answers = {
    "files:peaks": (path) => {
      asked.push(path);
      return { peaks: [1, 0.5], durationSeconds: 50 };
    },
  };
  const page = await openPage({ module: "shell/kit/preview/preview.fixture.tsx", files, answers });
  const scrub = page.getByRole("slider", { name: "Scrub" });
  const time = async () => Number(await scrub.getAttribute("aria-valuenow"));

  for (const path of ["assets/tone.wav", "assets/clip.webm", "assets/tone.wav"]) {
    await page.getByRole("button", { name: path }).click();
    await page.getByRole("button", { name: "Pause" }).waitFor();
    await expect.poll(time).toBeGreaterThan(0);
    await page.keyboard.press(" ");
    await page.getByRole("button", { name: "Play" }).waitFor();
    await page.keyboard.press("End");
    await expect.poll(time).toBeCloseTo(50, 1);
    await scrub.press("Shift+ArrowLeft");
    await expect.poll(time).toBeCloseTo(49, 1);
    await scrub.press("ArrowRight");
    await expect.poll(time).toBeCloseTo(49.1, 1);
    await page.getByText(/^00:49\.1. \/ 00:50\.0.$/).waitFor();
    await scrub.locator("svg").waitFor();
    await page.keyboard.press("Escape");
  }
  expect(asked).toEqual(["assets/tone.wav", "assets/clip.webm"]);

  await page.getByRole("button", { name: "assets/still.png" }).click();
  await page.getByText("Still image").waitFor();
  expect(await scrub.count()).toBe(0);
  const width = await page
    .getByRole("img", { name: "assets/still.png" })
    .evaluate((img: HTMLImageElement) => img.naturalWidth);
  expect(width).toBe(320);

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "assets/broken.mov" }).click();
  await page.getByText("This footage can't be played here.").waitFor();

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "assets/broken.mp3" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Play" }).click();
  await page.getByText("Could not play this audio.").waitFor();
});

test("a file's ending says how it is previewed", () => {
  const kinds = {
    "A.MP3": "audio",
    "b.jpeg": "image",
    "c.tsx": "component",
    "d.mkv": "video",
    "e.pdf": undefined,
  };
  for (const [path, kind] of Object.entries(kinds)) expect(previewKindFor(path), path).toBe(kind);
});
