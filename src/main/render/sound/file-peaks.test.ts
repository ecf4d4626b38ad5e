import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { runFfmpeg } from "../ffmpeg/index.ts";
import { filePeaks } from "./file-peaks.ts";

const folder = mkdtempSync(join(tmpdir(), "ostrel-peaks-"));
afterAll(() => rmSync(folder, { recursive: true }));

const picture = ["-f", "lavfi", "-i", "color=s=64x64:d=2"];
/** Silent for its first quarter, and half as loud in its last. */
const tone = (seconds: number) => [
  ...["-f", "lavfi", "-i"],
  `aevalsrc='0.2*sin(2*PI*500*t)*gte(t,${seconds / 4})*if(gte(t,${seconds * 0.75}),0.5,1)':d=${seconds}:s=48000`,
];

test.each<[string, string[], number]>([
  ["sound.wav", tone(2), 2],
  ["click.wav", tone(0.04), 0.04],
  ["cinema.mov", [...picture, ...tone(2), "-c:a", "ac3"], 2],
])("%s is as loud as it sounds", async (name, input, seconds) => {
  await runFfmpeg({ args: [...input, join(folder, name)] });
  const { peaks, durationSeconds } = (await filePeaks(join(folder, name)))!;
  expect(durationSeconds).toBeCloseTo(seconds, 1);
  expect(peaks).toHaveLength(2048);
  const levels = [0.1, 0.5, 0.9].map((part) => peaks[Math.round(part * 2048)]!);
  expect(levels.map((level) => Math.round(level * 10) / 10)).toEqual([0, 1, 0.5]);
});

test("sound that begins after its picture has its peaks there", async () => {
  const file = join(folder, "late.mov");
  await runFfmpeg({ args: [...picture, "-itsoffset", "1", ...tone(1), "-c:a", "pcm_s16le", file] });
  const { peaks, durationSeconds } = (await filePeaks(file))!;
  expect(durationSeconds).toBeCloseTo(2, 1);
  expect(peaks.findIndex((level) => level > 0) / 2048).toBeCloseTo(1.25 / 2, 2);
});

test("a file without sound, or without a file's content, has none", async () => {
  await runFfmpeg({ args: [...picture, join(folder, "silent.mp4")] });
  expect(await filePeaks(join(folder, "silent.mp4"))).toBeNull();
  expect(await filePeaks(join(folder, "missing.mp4"))).toBeNull();
});
