/** A workspace with one video to record, for tests and benchmarks. The takes go through the real ffmpeg. */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { clamp } from "../../../shared/base/numbers.ts";
import { amplitude } from "../../../shared/narration/cleanup.ts";
import { EMPTY_EDITS, type TakeEdits } from "../../../shared/narration/take-edits.ts";
import type { WordTiming } from "../../../shared/transcript.ts";
import type { ScriptSection } from "../../../shared/workspace/script.ts";
import { ffmpegPath } from "../../render/ffmpeg/index.ts";
import { Workspace } from "../../workspace/index.ts";
import { readEntry, readSession, saveEdits } from "../session/session.ts";
import { commitTake } from "../takes/commit.ts";
import { keepTake, type Transcribe } from "../takes/keep.ts";
import { appendTake, appendTakePcm, beginTake, finishTake } from "../takes/open-takes.ts";
import { RECORDER_DELAY_SECONDS } from "../takes/take-start.ts";

export const RATE = 44_100;

export interface Speech {
  samples: Float32Array;
  words: WordTiming[];
  /** The recorder's file, for a take with the camera. */
  webm?: Uint8Array;
}

export class Booth implements Disposable {
  readonly workspace = Workspace.init(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-booth-")));
  readonly slug = this.workspace.createVideo({ title: "Demo", description: "A test" }).slug;
  /** The first two arguments of most narration functions. */
  readonly video = [this.workspace, this.slug] as const;

  constructor(sectionIds = ["one"]) {
    this.workspace.saveScript(this.slug, {
      title: "Demo",
      speakers: [{ id: "me", name: "Ada", kind: "manual" }],
      sections: sectionIds.map((id) => ({ id, speakerId: "me", text: `Text of ${id}.` })),
    });
  }

  file = (name: string) => path.join(this.workspace.root, name);
  session = () => readSession(...this.video);
  entry = (id = "one") => readEntry(...this.video, id);
  section = (id = "one") =>
    this.workspace.getScript(this.slug).sections.find((section) => section.id === id)!;

  /** Null removes the section. */
  changeSection(id: string, change: Partial<ScriptSection> | null): void {
    const script = this.workspace.getScript(this.slug);
    const sections = script.sections.flatMap((one) =>
      one.id !== id ? one : change ? { ...one, ...change } : [],
    );
    this.workspace.saveScript(this.slug, { ...script, sections });
  }

  /** Opens a take and streams the speech into it. */
  async speak({ samples, webm }: Speech, id = "one", { replace = false } = {}): Promise<string> {
    const { takeId } = beginTake(...this.video, id, { sampleRate: RATE, video: Boolean(webm), replace });
    await Promise.all([appendTakePcm(takeId, samples), webm && appendTake(takeId, webm)]);
    return takeId;
  }

  async record(speech: Speech, id = "one"): Promise<void> {
    await finishTake(await this.speak(speech, id, { replace: true }));
  }

  async keep(speech: Speech, id = "one", edits: Partial<TakeEdits> = {}): Promise<void> {
    await this.record(speech, id);
    await keepTake(...this.video, id, hearing(speech.words));
    saveEdits(...this.video, id, { ...EMPTY_EDITS, ...edits });
  }

  async commit(speech: Speech, id = "one", edits: Partial<TakeEdits> = {}): Promise<void> {
    await this.keep(speech, id, edits);
    await commitTake(...this.video, id);
  }

  /** Every file but the database, temporary ones too, with its content: for telling that nothing has changed. */
  files(folder = ""): Record<string, string> {
    const entries = fs.readdirSync(this.file(folder), { recursive: true, withFileTypes: true });
    return Object.fromEntries(
      entries
        .filter((entry) => entry.isFile() && !entry.name.startsWith("project.db"))
        .map((entry) => path.join(entry.parentPath, entry.name))
        .map((file) => [path.relative(this.file(folder), file), hash("sha1", fs.readFileSync(file))]),
    );
  }

  [Symbol.dispose](): void {
    this.workspace.close();
    fs.rmSync(this.workspace.root, { recursive: true, force: true });
  }
}

/** Speech to text that hears these words, with a spacing token behind each. */
export const hearing =
  (words: readonly WordTiming[]): Transcribe =>
  async () => ({
    language: "eng",
    durationSeconds: words.at(-1)?.end ?? 0,
    words: words.flatMap((word) => [
      { ...word, type: "word" },
      { text: " ", start: word.end, end: word.end, type: "spacing" },
    ]),
  });

export const pitchOf = (index: number) => 400 + 100 * (index % 40);

/** Speech whose words "w0", "w1", … are tones of their own pitch, one each `every` seconds, half as long. */
export function tones(count: number, { every = 0.4, hum = 0 } = {}): Speech {
  const words = Array.from({ length: count }, (_, index) => ({
    text: `w${index}`,
    start: (index + 1) * every,
    end: (index + 1.5) * every,
  }));
  const samples = new Float32Array(Math.round((count + 1.5) * every * RATE)).map((_, at) => {
    const second = at / RATE;
    const index = Math.floor(second / every) - 1;
    const { start, end } = words[index] ?? { start: 0, end: 0 };
    const swell = clamp(Math.min(second - start, end - second) / 0.004, 0, 1);
    return (
      0.3 * swell * Math.sin(2 * Math.PI * pitchOf(index) * second) +
      hum * Math.sin(2 * Math.PI * 93 * second)
    );
  });
  return { samples, words };
}

export const ffmpeg = (...args: string[]): Buffer =>
  execFileSync(ffmpegPath(), ["-v", "error", ...args], { maxBuffer: 1e9 });

/** The samples of a file's sound. */
export const decode = (file: string, rate = RATE): Float32Array =>
  new Float32Array(
    Uint8Array.from(ffmpeg("-i", file, "-ac", "1", "-ar", String(rate), "-f", "f32le", "-")).buffer,
  );

/**
 * The recorder's file for `tones`: the picture is white during each word. Sound and picture begin that many seconds
 * after the file does. With a `lag` it has the words that many seconds before `speech` does; without, it is silent.
 */
export function withCamera(
  speech: Speech,
  { soundStart = 0, pictureStart = 0, lag = 0, seconds = speech.samples.length / RATE } = {},
): Speech {
  const every = speech.words[0]!.start;
  const inWord = (time: string) => `gte(${time},${every})*lt(mod(${time},${every}),${every / 2})`;
  const flashes = `geq=lum='if(${inWord(`(T+${pictureStart - soundStart + lag}+0.001)`)},235,16)':cb=128:cr=128`;
  const sound = lag ? `${inWord(`(t+${lag})`)}*sin(3000*t)/3` : "0";
  const webm = ffmpeg(
    ...["-itsoffset", String(pictureStart), "-f", "lavfi"],
    ...["-i", `color=s=16x16:r=60:d=${seconds},${flashes},scale=17:17`],
    ...["-itsoffset", String(soundStart + RECORDER_DELAY_SECONDS), "-f", "lavfi"],
    ...["-i", `aevalsrc='${sound}':s=48000:d=${seconds}`],
    ..."-c:v libvpx -deadline realtime -fps_mode passthrough -c:a libopus -f webm -".split(" "),
  );
  return { ...speech, webm };
}

/** A sentence in the voice of espeak-ng, `gain` dB louder, as one long word. */
export function spoken({ gain = 0, noise = 0 } = {}): Speech {
  const text = "The quick brown fox jumps over the lazy dog. She sells sea shells, by the sea shore.";
  const wav = execFileSync("espeak-ng", ["--stdout", text]);
  const raw = execFileSync(ffmpegPath(), `-v error -i - -ar ${RATE} -f f32le -`.split(" "), {
    input: wav,
    maxBuffer: 1e9,
  });
  const samples = new Float32Array(Uint8Array.from(raw).buffer).map(
    (sample) => sample * amplitude(gain) + noise * (2 * Math.random() - 1),
  );
  return { samples, words: [{ text: "Speech.", start: 0, end: samples.length / RATE }] };
}
