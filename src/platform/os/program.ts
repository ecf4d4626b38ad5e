import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";
import { text } from "node:stream/consumers";

export interface Outcome {
  /** null when the program was ended by a signal. */
  code: number | null;
  output: string;
  errors: string;
}

export interface RunOptions {
  /** Variables beside those of this process. */
  env?: Record<string, string>;
  /** In place of Node's own, for programs that must end with the app. */
  start?: (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess;
}

/** Runs one of the system's own programs to its end. Undefined when the system doesn't have it. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { env, start = spawn }: RunOptions = {},
): Promise<Outcome | undefined> {
  const child = start(program, args, {
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
    env: { ...process.env, ...env },
  });
  const ended = new Promise<number | null | undefined>((resolve, reject) => {
    child.once("close", resolve);
    child.once("error", (error: NodeJS.ErrnoException) =>
      error.code === "ENOENT" ? resolve(undefined) : reject(error),
    );
  });
  const [code, output, errors] = await Promise.all([ended, text(child.stdout!), text(child.stderr!)]);
  return code === undefined ? undefined : { code, output, errors };
}
