import fs from "node:fs";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { runRawFfmpeg, type RawRequest } from "../../index.ts";
import { folderOfSources } from "../../testing/sources.ts";
import { checkFfmpegArgs } from "./guard.ts";

const root = await folderOfSources({
  "clip.mp4": ["testsrc=s=64x64:r=5:d=1[v];sine=d=1[a]", "-pix_fmt", "yuv420p"],
});
afterAll(() => fs.rmSync(root, { recursive: true }));
fs.writeFileSync(path.join(root, "assets/look.cube"), "LUT_1D_SIZE 2\n1 1 1\n0 0 0\n");
fs.writeFileSync(path.join(root, "assets/it's.srt"), "1\n00:00:00,000 --> 00:00:01,000\nHello\n");
fs.writeFileSync(path.join(root, "assets/list.srt"), "ffconcat version 1.0\nfile clip.mp4\n");

const OUTPUT = "would be read as another output file";
const PROTOCOL = "names a protocol or URL";
const FILTER = "zmq filters aren't allowed";
const FILE = "must be a workspace path";
const EXTRA = "extra files";

test.each([
  ["-i x.mp4", "-i isn't allowed: inputs go in the inputs list."],
  ["-y", "never overwrites"],
  ["-pass:v 1", "two-pass encodes"],
  ["-noreport", "sets logging and progress"],
  ["-progress:1 log", "sets logging and progress"],
  ["-vstats_file:v log", EXTRA],
  ["-/vf graph.txt", "from a file"],
  ["-f HLS", "-f HLS isn't allowed"],
  ["-f:v tee", "-f tee isn't allowed"],
  ["-f stream_segment,ssegment -segment_list /tmp/x", "Write one ordinary file"],
  ["-omx_libname x.so", "loads code"],
  ["-c:v libx264 extra.mp4", OUTPUT],
  ["-an 1", OUTPUT],
  ["-f mp4 -", OUTPUT],
  ["-metadata pipe:1", PROTOCOL],
  [String.raw`-vf subtitles=fi\le\\:/etc/x`, PROTOCOL],
  ["-filter_complex [in]movie=x.mp4", FILTER],
  ["-vf movie@a=x.mp4", FILTER],
  ["-vf mo'v'ie=x.mp4", FILTER],
  [String.raw`-vf sws_flags=';m\ovie=x.mp4`, FILTER],
  [String.raw`-vf [a\]]m\ovie=x.mp4`, FILTER],
  ["-af volume=1,ladspa@x=f=x.so", "load code"],
  ["-vf frei0r=x", "load code"],
  ["-vf lut3d=file=/etc/look.cube", FILE],
  ["-vf lut3d=../look.cube", FILE],
  ["-filter:v lut3d=.'.'/look.cube", FILE],
  ["-vf lut3d=file=./.ostrel/project.db", FILE],
  ["-vf subtitles=filename=/tmp/a.srt", FILE],
  [String.raw`-vf ass=C\\:/a.ass`, FILE],
  ["-vf drawtext=font.ttf::/etc/passwd", FILE],
  ["-vf drawtext=/text=notes.txt", "from a file"],
  ["-vf curves=plot=/tmp/x", FILE],
  ["-lavfi libvmaf=model=path=/etc/x", FILE],
  ["-vf ddagrab=0", "records the screen"],
  ["-vf metadata=print:file=udplite\\\\:host\\\\:9", PROTOCOL],
  ["-print_graphs_file /tmp/x", EXTRA],
  ["-x264-params crf=20:dump_yuv='/t'mp/x", EXTRA],
  ["-x265-params:v csv=a/../../x", EXTRA],
])("refuses %s", (command, message) => {
  expect(() => checkFfmpegArgs(command.split(" "))).toThrow(message);
});

let count = 0;
const raw = (args: string[], rest: Partial<RawRequest> = {}) =>
  runRawFfmpeg({
    root,
    inputs: ["assets/clip.mp4", "assets/clip.mp4"],
    args,
    output: `assets/out-${(count += 1)}.mp4`,
    addFile: (rel, source) => fs.promises.copyFile(source, path.join(root, rel)),
    ...rest,
  });

test.for([
  [
    "-filter_complex",
    "[0:v][1:v]concat=n=2:v=1:a=0,lut1d=file=assets/look.cube,curves=all='0/0 1/0.8'[v]",
    "-map",
    "[v]",
  ],
  ["-vf", String.raw`subtitles=assets/it\\\'s.srt,drawtext=text='/ 1, 2 ...':x=(w-tw)/2`, "-an", "-bitexact"],
  [
    "-map",
    "0",
    "-map",
    "-0:a",
    "-ss",
    "-5",
    "-x264-params",
    "keyint=5:profile=main:cqm=flat:fps=5/1",
    "-vf",
    "metadata=print:file=assets/new.txt",
  ],
])("runs %j", async (args) => {
  expect((await raw(args)).info.hasVideo).toBe(true);
});

fs.writeFileSync(path.join(root, "assets/precious.txt"), "Mine");

test.each([
  // ffmpeg 5.1 gives this switch a value.
  [
    "-map 1:s -c copy -f data -autoscale -.0 assets/precious.txt -map 0:v",
    /another output file|Unrecognized/,
  ],
  ["-- assets/precious.txt", OUTPUT],
  ["-bitexact assets/precious.txt", OUTPUT],
  ["-metadata -c assets/precious.txt", OUTPUT],
  ["-copyinkf:v assets/precious.txt -metadata", "-metadata needs a value."],
  ["-no_such_option 1", "Unrecognized option 'no_such_option'"],
])("ffmpeg's own reading refuses %s", async (command, message) => {
  const args = command.split(" ").filter(Boolean);
  await expect(raw(args, { inputs: ["assets/clip.mp4", "assets/it's.srt"] })).rejects.toThrow(message);
  expect(fs.readFileSync(path.join(root, "assets/precious.txt"), "utf8")).toBe("Mine");
});

test("a run is checked as a whole, and stopped when it takes too long", async () => {
  expect((await raw(["-frames:v", "1"], { output: "assets/still.png" })).info.streams).toMatchObject([
    { codec: "png" },
  ]);
  await expect(raw([], { output: "assets/shot-%03d.png" })).rejects.toThrow(
    "frame sequences go through edit_media",
  );
  await expect(raw(["-vf", "subtitles=assets/list.srt"])).rejects.toThrow("FFmpeg can read");
  await expect(raw(["-vf", "loop=-1:1"], { output: "assets/endless.mp4", timeoutMs: 1 })).rejects.toThrow(
    "and was stopped.",
  );
  expect(fs.existsSync(path.join(root, "assets/endless.mp4"))).toBe(false);
});
