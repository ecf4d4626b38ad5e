import { once } from "node:events";
import type { ChildProcess } from "../../../platform/contract.ts";
import { explain, lastLines, wroteAll } from "./messages.ts";
import { ffmpegPath, startProgram } from "./programs.ts";

export interface RunResult {
  stdout: string;
  stderr: string;
  /** 1 when the program ended without one, such as by a signal. */
  code: number;
}

/** What ends a program before its time. */
interface Limits {
  signal?: AbortSignal | undefined;
  /** How long it may say nothing, for programs that report their progress. In milliseconds. */
  silenceMs?: number | undefined;
}

/** Runs a program to its end and keeps all that it says. One that can't be started, or is ended early, rejects. */
export async function run(program: string, args: readonly string[], limits: Limits = {}): Promise<RunResult> {
  let stdout = "";
  let stderr = "";
  const child = startProgram(program, args, { stdio: ["ignore", "pipe", "pipe"] });
  child.stdout!.setEncoding("utf8").on("data", (text: string) => (stdout += text));
  child.stderr!.setEncoding("utf8").on("data", (text: string) => (stderr += text));
  const code = await ending(child, limits);
  return { stdout, stderr: explain(stderr), code };
}

export interface FfmpegRun {
  args: readonly string[];
  /** Expected length of the output; without it no progress is reported. */
  durationSeconds?: number | undefined;
  /** Called with fractions from 0 to 1. */
  onProgress?: ((fraction: number) => void) | undefined;
  signal?: AbortSignal | undefined;
  cwd?: string | undefined;
  /** How many characters of the error output are kept: the last ones. */
  stderrLimit?: number | undefined;
}

/** Runs ffmpeg and returns what it wrote on its error output, where its measuring filters report. */
export async function runFfmpeg({
  args,
  durationSeconds,
  onProgress,
  signal,
  cwd,
  stderrLimit = 20_000,
}: FfmpegRun): Promise<string> {
  if (signal?.aborted) throw new Error("Cancelled");
  const child = startProgram(ffmpegPath(), ["-hide_banner", "-nostats", "-progress", "pipe:1", ...args], {
    stdio: ["ignore", "pipe", "pipe"],
    ...(cwd !== undefined && { cwd }),
  });
  let said = "";
  child.stderr!.setEncoding("utf8").on("data", (text: string) => (said = (said + text).slice(-stderrLimit)));
  let line = "";
  child.stdout!.setEncoding("utf8").on("data", (text: string) => {
    const lines = (line + text).split("\n");
    line = lines.pop()!;
    if (!durationSeconds || !onProgress) return;
    for (const complete of lines) {
      const microseconds = /^out_time_us=(\d+)/.exec(complete)?.[1];
      if (microseconds) onProgress(Math.min(1, Number(microseconds) / 1e6 / durationSeconds));
    }
  });
  const code = await ending(child, { signal });
  if (wroteAll(code, said)) return said;
  throw new Error(`FFmpeg failed: ${lastLines(said, 3) || `exit code ${code}`}`);
}

/** The exit code, once all output has been read. An abort kills the program and rejects with "Cancelled". */
async function ending(child: ChildProcess, { signal, silenceMs }: Limits): Promise<number> {
  let isStuck = false;
  const kill = () => void child.kill("SIGKILL");
  const silence =
    silenceMs === undefined
      ? undefined
      : setTimeout(() => {
          isStuck = true;
          kill();
        }, silenceMs);
  child.stdout!.on("data", () => silence?.refresh());
  signal?.addEventListener("abort", kill, { once: true });
  if (signal?.aborted) kill();
  try {
    const [code] = await once(child, "close");
    if (signal?.aborted) throw new Error("Cancelled");
    if (isStuck) throw new Error(STUCK);
    return code ?? 1;
  } finally {
    clearTimeout(silence);
    signal?.removeEventListener("abort", kill);
  }
}

export const STUCK = "FFmpeg stopped working. Try again; if it happens again, restart the computer.";
