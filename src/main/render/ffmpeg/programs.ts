import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { App, ChildProcess, SpawnOptions } from "../../../platform/contract.ts";

type Owner = Pick<App, "path" | "spawn">;
let owner: Owner | undefined;

/** From now on the app's own copies are found, and programs end with the app at the latest. */
export const takeProgramsFrom = (app: Owner): void => void (owner = app);

export const ffmpegPath = (): string => findProgram("ffmpeg", process.env.OSTREL_FFMPEG);
export const ffprobePath = (): string => findProgram("ffprobe", process.env.OSTREL_FFPROBE);

/** The one that the person names, else the one that came with the app, else the system's. Never remembered. */
function findProgram(name: string, named: string | undefined): string {
  if (named) return named;
  const file = process.platform === "win32" ? `${name}.exe` : name;
  const shipped = owner && join(owner.path("resources"), `ffmpeg-${process.platform}-${process.arch}`, file);
  return shipped && existsSync(shipped) ? shipped : name;
}

export const startProgram = (
  program: string,
  args: readonly string[],
  options: SpawnOptions,
): ChildProcess =>
  owner ? owner.spawn(program, args, options) : spawn(program, args, { windowsHide: true, ...options });
