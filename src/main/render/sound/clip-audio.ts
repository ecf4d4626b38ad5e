import fs from "node:fs";
import path from "node:path";
import { clipAudioFilters, type ProcessedAudioRequest } from "../../../shared/clip-audio.ts";
import { errorText, isDiskFull } from "../../../shared/base/errors.ts";
import { toMilliseconds } from "../../../shared/base/times.ts";
import { hashString } from "../../../shared/base/hash.ts";
import { metaFolder, namedPath, resolveInside } from "../../workspace/index.ts";
import { inputArgs, KEEP_TIMES, runFfmpeg, secondsArgument } from "../ffmpeg/index.ts";

const CACHE_LIMIT = 1024 ** 3;

/** By output file. Whoever asks for the same sound waits for the same job. */
const running = new Map<string, Promise<void>>();

/** Files that an export reads, with the number of exports that do. */
const held = new Map<string, number>();

/**
 * The sound of a workspace's media file through a clip's dials, as a WAV file in the workspace's cache. A changed
 * file, dial or stretch gives another one.
 */
export async function processClipAudio(root: string, request: ProcessedAudioRequest): Promise<string> {
  const { src, settings } = request;
  // The preview asks in whole milliseconds, and an export then finds the same file.
  const [start, end] = [request.start, request.end].map((seconds) => seconds && toMilliseconds(seconds));
  const source = resolveInside(root, namedPath(root, src));
  const file = fs.statSync(source);
  if (!file.isFile()) throw new Error(`Not a file: ${src}`);
  const filters = [KEEP_TIMES, ...clipAudioFilters(settings)].join(",");
  const key = hashString([src, file.size, file.mtimeMs, filters, start || "", end ?? ""].join("|"));
  const output = path.join(metaFolder(root, "cache", "clip-audio"), `${key}.wav`);
  if (fs.existsSync(output)) {
    touch(output);
    return output;
  }
  let job = running.get(output);
  if (!job) {
    const stretch = [
      ...(start !== undefined && start > 0 ? ["-ss", secondsArgument(start)] : []),
      ...(end !== undefined ? ["-to", secondsArgument(end)] : []),
    ];
    job = make(output, [...stretch, ...inputArgs(source), "-vn", "-af", filters]).finally(() =>
      running.delete(output),
    );
    running.set(output, job);
  }
  await job;
  return output;
}

async function make(output: string, args: string[]): Promise<void> {
  const temporary = `${output}.${process.pid}.tmp.wav`;
  try {
    await runFfmpeg({ args: ["-y", ...args, "-ar", "48000", "-c:a", "pcm_s16le", temporary] });
    fs.renameSync(temporary, output);
  } catch (error) {
    fs.rmSync(temporary, { force: true });
    throw isDiskFull(error) ? new Error(errorText(error, path.dirname(output))) : error;
  }
  // While the computer's clock is behind, the new file would count as the oldest.
  using _ = holdClipAudio(output);
  pruneCache(path.dirname(output));
}

/** Notes the use, because many disks don't note reading. */
function touch(file: string): void {
  try {
    fs.utimesSync(file, new Date(), fs.statSync(file).mtime);
  } catch {
    // Then it only ages sooner.
  }
}

/** Keeps a processed file through every prune until it is disposed of. */
export function holdClipAudio(file: string): Disposable {
  held.set(file, (held.get(file) ?? 0) + 1);
  let holding = true;
  return {
    [Symbol.dispose]() {
      if (!holding) return;
      holding = false;
      const others = held.get(file)! - 1;
      if (others > 0) held.set(file, others);
      else held.delete(file);
    },
  };
}

/**
 * Deletes the files that were used longest ago, as far as they don't fit into the limit. The latest one stays, and
 * so do those that an export reads. Nothing is awaited, so that none is taken up again in between.
 */
export function pruneCache(folder: string, limit = CACHE_LIMIT): void {
  try {
    const files = fs
      .readdirSync(folder)
      .filter((name) => name.endsWith(".wav") && !name.includes(".tmp."))
      .map((name) => path.join(folder, name))
      .map((file) => ({ file, ...usage(file) }))
      .sort((a, b) => b.usedAt - a.usedAt);
    let total = 0;
    for (const [age, { file, size }] of files.entries()) {
      total += size;
      if (total > limit && age > 0 && !held.has(file)) fs.rmSync(file);
    }
  } catch {
    // Nothing there yet, or another window prunes it too.
  }
}

function usage(file: string) {
  const { size, atimeMs } = fs.statSync(file);
  return { size, usedAt: atimeMs };
}
