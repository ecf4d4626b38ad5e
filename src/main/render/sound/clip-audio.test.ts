import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { CLIP_AUDIO_NEUTRAL } from "../../../shared/clip-audio.ts";
import { probeDurationSeconds, runFfmpeg } from "../ffmpeg/index.ts";
import { holdClipAudio, processClipAudio, pruneCache } from "./clip-audio.ts";

const root = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-clip-audio-"));
const voice = path.join(root, "assets/voice.wav");
const cache = path.join(root, ".ostrel/cache/clip-audio");
const src = "assets/voice.wav";
const quieter = { ...CLIP_AUDIO_NEUTRAL, gain: -20 };

beforeAll(async () => {
  fs.mkdirSync(path.dirname(voice));
  await runFfmpeg({ args: ["-f", "lavfi", "-i", "aevalsrc=0.5*sin(800*t):d=3:s=44100", voice] });
});
beforeEach(() => fs.rmSync(cache, { recursive: true, force: true }));
afterAll(() => fs.rmSync(root, { recursive: true }));

test("makes one file for equal requests, and another for another stretch or file", async () => {
  const request = { src, settings: quieter, start: 0.5, end: 1.5 };
  const [first, second] = await Promise.all([
    processClipAudio(root, request),
    processClipAudio(root, request),
  ]);
  expect(second).toBe(first);
  expect(fs.readdirSync(cache)).toEqual([path.basename(first)]);
  expect(await probeDurationSeconds(first)).toBe(1);
  const measured = await runFfmpeg({ args: ["-i", first, "-af", "volumedetect", "-f", "null", "-"] });
  expect(measured).toContain("48000 Hz, mono, s16");
  expect(Number(/max_volume: (\S+) dB/.exec(measured)![1])).toBeCloseTo(20 * Math.log10(0.5) - 20, 0);

  const whole = await processClipAudio(root, { src, settings: quieter });
  expect(await processClipAudio(root, { src, settings: quieter, start: 0 })).toBe(whole);
  expect(await processClipAudio(root, { ...request, end: 2 })).not.toBe(first);
  fs.utimesSync(voice, new Date(), new Date(2020, 1));
  expect(await processClipAudio(root, request)).not.toBe(first);
});

test("refuses what is no file of the workspace, and leaves nothing of a failure", async () => {
  const process = (file: string) => processClipAudio(root, { src: file, settings: quieter });
  await expect(process("../voice.wav")).rejects.toThrow("Path is outside the workspace: ../voice.wav");
  await expect(process("assets")).rejects.toThrow("Not a file: assets");
  fs.writeFileSync(path.join(root, "assets/text.wav"), "no sound");
  await expect(process("assets/text.wav")).rejects.toThrow("FFmpeg failed: ");
  expect(fs.readdirSync(cache)).toEqual([]);
});

test("forgets the sounds that were used longest ago, but none that an export reads", async () => {
  fs.mkdirSync(cache, { recursive: true });
  const file = (name: string) => path.join(cache, name);
  const left = () => fs.readdirSync(cache).map((name) => name.split(".")[0]);
  const names = ["a.wav", "b.wav", "c.wav", "d.wav", "e.wav", "x.wav.1.tmp.wav"];
  for (const [age, name] of names.entries()) {
    fs.writeFileSync(file(name), "0123456789");
    fs.utimesSync(file(name), new Date(2026, 1, 20 - age), new Date(2026, 1, 1));
  }
  const reading = holdClipAudio(file("d.wav"));
  pruneCache(cache, 25);
  expect(left()).toEqual(["a", "b", "d", "x"]);
  reading[Symbol.dispose]();
  pruneCache(cache, 5);
  expect(left()).toEqual(["a", "x"]);
});

test("a new sound stays beside older ones from later, as the computer's clock was put back", async () => {
  fs.mkdirSync(cache, { recursive: true });
  const large = path.join(cache, "large.wav");
  fs.writeFileSync(large, "");
  fs.truncateSync(large, 2 * 1024 ** 3);
  fs.utimesSync(large, new Date(Date.now() + 3_600_000), new Date());
  expect(fs.existsSync(await processClipAudio(root, { src, settings: quieter }))).toBe(true);
});

test("a sound that is asked for again counts as used", async () => {
  const request = { src, settings: quieter };
  const output = await processClipAudio(root, request);
  fs.utimesSync(output, new Date(2020, 1), new Date(2020, 1));
  await processClipAudio(root, request);
  expect(fs.statSync(output).atimeMs).toBeGreaterThan(Date.now() - 60_000);
});
