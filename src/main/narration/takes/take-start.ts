/** Where a take's lossless sound lies in its camera's file. */
import fs from "node:fs";
import path from "node:path";
import { temporaryFolder } from "../../../platform/index.ts";
import { ffprobePath, inputArgs, run, runFfmpeg } from "../../render/ffmpeg/index.ts";

/** Values a second of the loudness curves that are compared. */
const ENVELOPE_RATE = 200;
const COMPARED_SECONDS = 60;
/** Twice of what was measured with a microphone that had just been opened. */
const MAX_LAG_SECONDS = 1;
/** The browser's recorder stamps each 60 ms packet of Opus with the time of its last 10 ms, not of its first. */
export const RECORDER_DELAY_SECONDS = 0.05;

/**
 * Returns the time of the camera's picture at which the lossless sound begins. The two don't begin together, and by how
 * much they differ is another in each take: a sound server dates the first second from a microphone that it has just
 * opened up to half a second too early, and that is where the recorder's file begins. Both hold the same speech, so
 * comparing them tells.
 */
export async function findTakeStart(camera: string, lossless: string): Promise<number> {
  const soundStart = await probeSoundStart(camera);
  const [recorded, captured] = await Promise.all([envelopeOf(camera), envelopeOf(lossless)]);
  return soundStart - RECORDER_DELAY_SECONDS - lagBehind(recorded, captured);
}

/** Seconds from the start of a file, where ffmpeg's times begin, to the start of its sound. */
async function probeSoundStart(file: string): Promise<number> {
  const entries = ["-select_streams", "a:0", "-show_entries", "stream=start_time:format=start_time"];
  const args = ["-v", "error", ...entries, "-of", "json", ...inputArgs(file)];
  const { stdout, code } = await run(ffprobePath(), args);
  if (code !== 0) throw new Error("The camera video of this recording is damaged. Record the section again.");
  const { streams, format } = JSON.parse(stdout);
  return Number(streams?.[0]?.start_time) - Number(format?.start_time) || 0;
}

/** Returns how loud the beginning of a file's sound is over time. */
async function envelopeOf(file: string): Promise<Int16Array> {
  await using folder = temporaryFolder("envelope");
  const output = path.join(folder.path, "envelope.raw");
  const filters = `aresample=8000:async=1,aformat=channel_layouts=mono,aeval=abs(val(0)),aresample=${ENVELOPE_RATE}`;
  await runFfmpeg({
    args: ["-t", String(COMPARED_SECONDS), ...inputArgs(file), "-vn", "-af", filters, "-f", "s16le", output],
  });
  return new Int16Array(Uint8Array.from(fs.readFileSync(output)).buffer);
}

/** Seconds by which `late` follows `early`, at their highest cross-correlation; 0 when either is silent. */
function lagBehind(early: Int16Array, late: Int16Array): number {
  const reach = MAX_LAG_SECONDS * ENVELOPE_RATE;
  let best = { shift: 0, correlation: 0 };
  for (let shift = -reach; shift <= reach; shift++) {
    const correlation = early.reduce((sum, value, index) => sum + value * (late[index + shift] ?? 0), 0);
    if (correlation > best.correlation) best = { shift, correlation };
  }
  return best.shift / ENVELOPE_RATE;
}
