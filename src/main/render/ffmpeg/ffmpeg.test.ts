import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { isPosix } from "../../../../tests/system.ts";
import {
  assertFfmpeg,
  graphArgs,
  hasAudioStream,
  hasFilter,
  inputArgs,
  isMedia,
  lastLines,
  probeDurationSeconds,
  probeSound,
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
function stubFfmpeg(script: string, name = "ffmpeg.sh"): void {
  writeFileSync(file(name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv("OSTREL_FFMPEG", file(name));
}

test("tells how far it is, never past the end", async () => {
  const heard: number[] = [];
  const args = ["-i", file("tone.wav"), "-f", "null", "-"];
  const said = await runFfmpeg({ args, durationSeconds: 1, onProgress: (fraction) => heard.push(fraction) });
  expect(said).toContain("tone.wav");
  expect(heard.at(-1)).toBe(1);
  await runFfmpeg({ args, durationSeconds: 0, onProgress: () => expect.unreachable() });
});

test.runIf(isPosix)("fails with ffmpeg's last words", async () => {
  stubFfmpeg(`printf 'one\\ntwo\\n\\nthree\\nfour\\n\\n' >&2; exit 3`);
  await expect(runFfmpeg({ args: [] })).rejects.toThrow(/^FFmpeg failed: two three four$/);
  await expect(runFfmpeg({ args: [], stderrLimit: 7 })).rejects.toThrow(/^FFmpeg failed: four$/);
  stubFfmpeg("exit 3");
  await expect(runFfmpeg({ args: [] })).rejects.toThrow(/^FFmpeg failed: exit code 3$/);
  stubFfmpeg("echo Error closing file: No space left on device >&2");
  await expect(runFfmpeg({ args: [] })).rejects.toThrow("No space left on device");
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

/** What versions print for "-h long", "-filters" and "-encoders", in parts. */
const VERSIONS = {
  5.1: [
    "-filter_complex_script filename  read complex filtergraph description from a file",
    " ..C xzscale           V->V       No such filter.\\n .SC zscale            V->V       Apply resizing.",
    " V....D libx264              libx264 H.264 (codec h264)",
  ],
  9: [
    "-filter_complex <graph_description>  create a complex filtergraph",
    " .S zscale             V->V       Apply resizing.",
    " V....D libopenh264          OpenH264 H.264 (codec h264)",
  ],
};
test.runIf(isPosix).each([
  [5.1, "-filter_complex_script", undefined],
  [9, "-/filter_complex", "This FFmpeg was built without libx264"],
] as const)("knows what an ffmpeg can do that speaks like version %d", async (version, option, refusal) => {
  const [help, filters, encoders] = VERSIONS[version];
  const answer = `case "$*" in *-filters) echo '${filters}';; *-encoders) echo '${encoders}';; *) echo '${help}';; esac`;
  stubFfmpeg(answer, `ffmpeg-${version}`);
  expect(await graphArgs("[0:a]anull", folder)).toEqual([option, file("graph.txt")]);
  expect([await hasFilter("zscale"), await hasFilter("scale")]).toEqual([true, false]);
  const asserted = assertFfmpeg();
  await (refusal ? expect(asserted).rejects.toThrow(refusal) : asserted);
});

const PLAYLIST = "The file is a playlist, or in a format that Ostrel doesn't read.";
test.each([
  ["[hls @ 0x5] Format not on whitelist 'mov'\na.mp4: Invalid argument", `a.mp4: ${PLAYLIST}`],
  [
    `[in#0 @ 0x5] Format not on whitelist 'mov'\n[in#0 @ 0x6] Error opening input: Invalid argument
Error opening input file a.mp4.\nError opening input files: Invalid argument`,
    `a.mp4: ${PLAYLIST}`,
  ],
  [
    `[Parsed_crop_0 @ 0x5] Invalid size\n[vf#0:0 @ 0x6] Error reinitializing filters!
[vf#0:0 @ 0x6] Task finished with error code: -22 (Invalid argument)
[vost#0:0/png @ 0x7] [enc:png @ 0x8] Could not open encoder before EOF\nConversion failed!`,
    "[Parsed_crop_0 @ 0x5] Invalid size",
  ],
  [
    `Error closing file a.wav: No space left on device
size=     256kB time=00:00:05.49 bitrate= 381.3kbits/s speed=9.41x
video:0kB audio:516kB subtitle:0kB other streams:0kB
[Parsed_ebur128_1 @ 0x5] Summary:\n\n  Integrated loudness:\n    I:         -24.0 LUFS
\n  Loudness range:\n    LRA low:   -24.0 LUFS\nConversion failed!`,
    "Error closing file a.wav: No space left on device",
  ],
])("finds the reason in %j", (stderr, reason) => expect(lastLines(stderr, 3)).toBe(reason));

test.each([
  ["tone.wav", { channels: 1, format: "wav" }, 2],
  ["silent.mp4", null, 1],
  ["text.txt", null, null],
  ["missing.mp4", null, null],
])("probes %s", async (name, sound, seconds) => {
  expect(await hasAudioStream(file(name))).toBe(sound !== null);
  expect(await probeSound(file(name))).toEqual(sound);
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

const PRIVATE = Buffer.from("private ".repeat(4000));
const MP3_FRAME = Buffer.concat([Buffer.from("fffb9064", "hex"), Buffer.alloc(413)]);

test("a file is media by its content", async () => {
  const secrets = {
    "key.mp4": "a private key",
    "key.png": "a private key",
    "subtitles.mp4": "1\n00:00:00,000 --> 00:00:01,000\nprivate\n",
    "drawing.mp4": '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><text>private</text></svg>',
    // Holds a few frames of silence.
    "vault.mp3": Buffer.concat([PRIVATE, ...[1, 2, 3].map(() => MP3_FRAME), PRIVATE]),
  };
  for (const [name, content] of Object.entries(secrets)) {
    writeFileSync(file(name), content);
    expect([name, await isMedia(file(name))]).toEqual([name, false]);
  }
  for (const name of ["tone.wav", "silent.mp4"]) expect(await isMedia(file(name))).toBe(true);
});

test.runIf(isPosix)("a pipe is no input", async () => {
  execFileSync("mkfifo", [file("pipe.mp4")]);
  expect(() => inputArgs(file("pipe.mp4"))).toThrow("Not a regular file");
  expect(await probeDurationSeconds(file("pipe.mp4"))).toBeNull();
});
