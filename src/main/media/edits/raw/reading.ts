import { ffmpegPath, lastLines, run } from "../../../render/ffmpeg/index.ts";
import { OperationError } from "../operation-error.ts";
import { secondOutput } from "./guard.ts";

/** An option that no ffmpeg knows, so that it stops there: it has read the whole command, and opened no file. */
const STOP = "-stop_after_reading";

/**
 * Refuses a command that has other inputs than its first `inputCount`, or another output than its last argument. Which
 * options take a value differs between versions of ffmpeg, so the installed one tells how it reads the command.
 */
export async function checkReading(
  args: readonly string[],
  inputCount: number,
  signal: AbortSignal,
): Promise<void> {
  const debug = ["-hide_banner", "-loglevel", "debug"];
  const { stderr } = await run(ffmpegPath(), [...debug, ...args, STOP], { signal });
  // An argument may hold lines that look like some of these. They can add a file, but not hide one.
  const lines = stderr.split(/\r?\n/);
  const end = lines.findLastIndex((line) => line.startsWith(`Reading option '${STOP}'`));
  if (end < 0) throw new Error(`FFmpeg failed: ${lastLines(stderr.split("' ...").at(-1)!, 3)}`);
  const files = lines.slice(0, end).filter((line) => /matched as (input|output) url/.test(line));
  const [extra] = files.slice(inputCount, -1);
  if (extra) throw secondOutput(/.*Reading option '(.*)' \.\.\./.exec(extra)?.[1] ?? extra);
  if (lines[end - 1] !== `Reading option '${args.at(-1)}' ... matched as output url.`)
    throw new OperationError(`${args.at(-2)} needs a value.`);
}
