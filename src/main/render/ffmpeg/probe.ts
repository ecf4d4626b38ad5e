import { inputArgs } from "./input.ts";
import { ffprobePath } from "./programs.ts";
import { run } from "./run.ts";

/** What ffprobe writes for the entries, or nothing when it can't read the file. */
async function ask(file: string, ...entries: string[]): Promise<string> {
  try {
    const { stdout } = await run(ffprobePath(), [
      "-v",
      "error",
      ...entries,
      "-of",
      "csv=p=0",
      ...inputArgs(file),
    ]);
    return stdout.trim();
  } catch {
    return "";
  }
}

export const hasAudioStream = async (file: string): Promise<boolean> =>
  (await ask(file, "-select_streams", "a:0", "-show_entries", "stream=codec_type")) !== "";

/** A file's first sound, and the format that the file is in; null when it has no sound. */
export async function probeSound(file: string): Promise<{ channels: number; format: string } | null> {
  const entries = ["-select_streams", "a:0", "-show_entries", "stream=channels:format=format_name"];
  const words = (await ask(file, ...entries)).replaceAll('"', "").split(/\s+/);
  return words.length > 1 ? { channels: Number(words[0]), format: words.at(-1)! } : null;
}

/** Null when the file can't be read or doesn't say how long it is. */
export async function probeDurationSeconds(file: string): Promise<number | null> {
  const answer = await ask(file, "-show_entries", "format=duration");
  const seconds = answer === "" ? NaN : Number(answer);
  return Number.isFinite(seconds) ? seconds : null;
}

/** How long a file's first sound is, and the file itself, in seconds. A length that the file doesn't tell is left out. */
export async function probeLengths(file: string): Promise<number[]> {
  const answer = await ask(
    file,
    "-select_streams",
    "a:0",
    "-show_entries",
    "stream=duration:format=duration",
  );
  return answer.split(/[\s,]+/).flatMap((text) => (Number(text) > 0 ? Number(text) : []));
}

/**
 * Whether a file is a picture, sound or footage by its content. ffprobe also takes texts for subtitles, and any file for
 * what its name says: then nothing has a size or a sample rate, or the score is 1.
 */
export async function isMedia(file: string): Promise<boolean> {
  const entries = "stream=codec_name,width,sample_rate:format=probe_score";
  const streams = (await ask(file, "-show_entries", entries)).split("\n");
  const score = Number(streams.pop());
  return score > 1 && streams.some((stream) => /,[1-9]/.test(stream) && !stream.startsWith("svg,"));
}
