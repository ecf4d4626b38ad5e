import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { WordTiming } from "../../src/shared/transcript.ts";

/** Of espeak-ng. Sound is kept as 16-bit mono samples at this rate. */
export const SAMPLE_RATE = 22_050;
const WAV_HEADER_BYTES = 44;
const WORDS_AT_ONCE = 4;

/** Speaks each word by itself, so that its times are exact. Directions in square brackets stay silent. */
export async function speak(text: string, voice: string): Promise<{ sound: Buffer; words: WordTiming[] }> {
  const texts = text.replace(/\[[^\]]*\]?/g, " ").match(/\S+/g) ?? [];
  const pieces: Buffer[] = [];
  const words: WordTiming[] = [];
  let seconds = 0;
  for (let first = 0; first < texts.length; first += WORDS_AT_ONCE) {
    const batch = texts.slice(first, first + WORDS_AT_ONCE);
    const sounds = await Promise.all(batch.map((word) => say(word, voice)));
    for (const [index, word] of batch.entries()) {
      const [sound, pause] = [sounds[index]!, silence(pauseAfter(word))];
      words.push({ text: word, start: seconds, end: seconds + secondsOf(sound) });
      pieces.push(sound, pause);
      seconds += secondsOf(sound) + secondsOf(pause);
    }
  }
  return { sound: Buffer.concat(pieces), words };
}

const pauseAfter = (word: string): number => (/[.!?]$/.test(word) ? 0.8 : /[,;:]$/.test(word) ? 0.3 : 0.04);
const secondsOf = (sound: Buffer): number => sound.length / 2 / SAMPLE_RATE;
const silence = (seconds: number): Buffer => Buffer.alloc(Math.round(seconds * SAMPLE_RATE) * 2);

/** The sound of a text without the silence around it; a tone where espeak-ng is missing or says nothing. */
export async function say(text: string, voice: string): Promise<Buffer> {
  const running = promisify(execFile)("espeak-ng", ["-v", voice, "-z", "--stdout", "--stdin"], {
    encoding: "buffer",
    maxBuffer: Infinity,
  });
  // Through the input, so that a word that begins with "-" is no option.
  running.child.stdin!.on("error", () => {}).end(text);
  const { stdout } = await running.catch(() => ({ stdout: Buffer.alloc(0) }));
  const samples = samplesOf(stdout.subarray(WAV_HEADER_BYTES));
  const isHeard = (sample: number) => Math.abs(sample) > 100;
  const first = samples.findIndex(isHeard);
  if (first < 0) return tone(220, 0.1 + 0.05 * text.length);
  return Buffer.from(samples.slice(first, samples.findLastIndex(isHeard) + 1).buffer);
}

export const samplesOf = (bytes: Uint8Array): Int16Array =>
  new Int16Array(Uint8Array.from(bytes).buffer, 0, bytes.length >> 1);

/** A note that swells at once and dies away. */
export function tone(hertz: number, seconds: number): Buffer {
  const length = Math.round(seconds * SAMPLE_RATE);
  const level = (at: number) => 8000 * Math.min(1, at / 200) * Math.sqrt(1 - at / length);
  return Buffer.from(
    Int16Array.from({ length }, (_, at) => level(at) * Math.sin((2 * Math.PI * hertz * at) / SAMPLE_RATE))
      .buffer,
  );
}

export function wav(sound: Buffer): Buffer {
  const header = Buffer.from(
    "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\0\0\0\0\0\0\0\0\x02\0\x10\0data\0\0\0\0",
    "latin1",
  );
  header.writeUInt32LE(WAV_HEADER_BYTES - 8 + sound.length, 4);
  header.writeUInt32LE(SAMPLE_RATE, 24);
  header.writeUInt32LE(SAMPLE_RATE * 2, 28);
  header.writeUInt32LE(sound.length, 40);
  return Buffer.concat([header, sound]);
}
