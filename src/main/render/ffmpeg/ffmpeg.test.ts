import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import {
  assertFfmpeg,
  audioChannels,
  hasAudioStream,
  inputArgs,
  probeDurationSeconds,
  runFfmpeg,
} from "./index.ts";

const folder = mkdtempSync(join(tmpdir(), "ostrel-ffmpeg-"));
const file = (name: string) => join(folder, name);

beforeAll(async () => {
  const tone = ["-f", "lavfi", "-i", "sine=duration=2"];
  await runFfmpeg({ args: [...tone, "-ac", "1", file("tone.wav")] });
  const picture = ["-f", "lavfi", "-i", "color=duration=1:size=64x64"];
  await runFfmpeg({ args: [...picture, file("silent.mp4")] });
  writeFileSync(file("text.txt"), "no media");
});
afterEach(() => vi.unstubAllEnvs());
afterAll(() => rmSync(folder, { recursive: true }));

/** Has a shell script run in place of ffmpeg. */
function stubFfmpeg(script: string): void {
  writeFileSync(file("ffmpeg.sh"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv("OSTREL_FFMPEG", file("ffmpeg.sh"));
}

test("tells how far it is, never past the end", async () => {
  const heard: number[] = [];
  const args = ["-i", file("tone.wav"), "-f", "null", "-"];
  const said = await runFfmpeg({ args, durationSeconds: 1, onProgress: (fraction) => heard.push(fraction) });
  expect(said).toContain("tone.wav");
  expect(heard.at(-1)).toBe(1);
  await runFfmpeg({ args, durationSeconds: 0, onProgress: () => expect.unreachable() });
});

test("fails with ffmpeg's last words", async () => {
  stubFfmpeg(`printf 'one\\ntwo\\n\\nthree\\nfour\\n\\n' >&2; exit 3`);
  await expect(runFfmpeg({ args: [] })).rejects.toThrow(/^FFmpeg failed: two three four$/);
  await expect(runFfmpeg({ args: [], stderrLimit: 7 })).rejects.toThrow(/^FFmpeg failed: four$/);
  stubFfmpeg("exit 3");
  await expect(runFfmpeg({ args: [] })).rejects.toThrow(/^FFmpeg failed: exit code 3$/);
});

test("ends when it is cancelled, and doesn't even start when it was before", async () => {
  const cancel = new AbortController();
  const endless = ["-re", "-f", "lavfi", "-i", "sine", "-f", "null", "-"];
  const onProgress = () => cancel.abort();
  const running = runFfmpeg({ args: endless, durationSeconds: 1, onProgress, signal: cancel.signal });
  await expect(running).rejects.toThrow(/^Cancelled$/);

  stubFfmpeg(`touch ${file("started")}`);
  await expect(runFfmpeg({ args: [], signal: cancel.signal })).rejects.toThrow(/^Cancelled$/);
  expect(existsSync(file("started"))).toBe(false);
});

test.each(["OSTREL_FFMPEG", "OSTREL_FFPROBE"])("says which program of %s doesn't start", async (name) => {
  await assertFfmpeg();
  vi.stubEnv(name, "/nowhere/program");
  await expect(assertFfmpeg()).rejects.toThrow(
    "The bundled FFmpeg could not start (/nowhere/program): spawn /nowhere/program ENOENT",
  );
});

test.each([
  ["tone.wav", true, 1, 2],
  ["silent.mp4", false, 0, 1],
  ["text.txt", false, 0, null],
  ["missing.mp4", false, 0, null],
])("probes %s", async (name, sound, channels, seconds) => {
  expect(await hasAudioStream(file(name))).toBe(sound);
  expect(await audioChannels(file(name))).toBe(channels);
  expect(await probeDurationSeconds(file(name))).toBe(seconds);
});

test.each([
  [
    "hls",
    `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${file("silent.mp4")}\n#EXT-X-ENDLIST\n`,
    "list.m3u8",
  ],
  ["concat", "ffconcat version 1.0\nfile silent.mp4\n", "film.mp4"],
  [
    "dash",
    `<MPD profiles="urn:mpeg:dash:profile:isoff-on-demand:2011"><BaseURL>silent.mp4</BaseURL></MPD>`,
    "film.mp4",
  ],
])("a %s list is no input", async (_, list, name) => {
  writeFileSync(file(name), list);
  await expect(runFfmpeg({ args: [...inputArgs(file(name)), "-f", "null", "-"] })).rejects.toThrow(
    "The file is a playlist",
  );
});

test("a pipe is no input", async () => {
  execFileSync("mkfifo", [file("pipe.mp4")]);
  expect(() => inputArgs(file("pipe.mp4"))).toThrow("Not a regular file");
  expect(await probeDurationSeconds(file("pipe.mp4"))).toBeNull();
});
