/** Puts the launcher on the terminal's search path: by a link in `~/.local/bin`, on Windows by the user's `Path`. */
import { execFile } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import type { TerminalInstall } from "../../shared/app/agents.ts";
import { realPath } from "../workspace/index.ts";
import type { Installation } from "./installation.ts";
import { launcherPath, readOrEmpty, writeLauncher } from "./launcher.ts";

const SHELL_FILES = [".zprofile", ".zshrc", ".bash_profile", ".bashrc", ".profile"];

const userBinDir = ({ home }: Installation): string => path.resolve(home, ".local", "bin");

export function terminalInstallStatus(installation: Installation): TerminalInstall {
  const launcher = launcherPath(installation);
  if (installation.platform === "win32") {
    const location = path.dirname(launcher);
    const onPath = pathDirs(installation).includes(path.resolve(location));
    return { installed: onPath, location, onPath, pathHint: null };
  }
  const folder = userBinDir(installation);
  const location = path.join(folder, "ostrel");
  const installed = fs.existsSync(location) && realPath(location) === realPath(launcher);
  const onPath = pathDirs(installation).includes(folder) || loginShellPath(installation).includes(folder);
  return { installed, location, onPath, pathHint: onPath ? null : 'export PATH="$HOME/.local/bin:$PATH"' };
}

const pathDirs = ({ env, platform }: Installation): string[] =>
  (env.PATH ?? "").split(platform === "win32" ? ";" : ":").map((folder) => path.resolve(folder));

/** An app started from the desktop lacks the terminal's search path. The start-up files tell, with no shell started. */
const loginShellPath = (installation: Installation): string[] =>
  SHELL_FILES.filter((name) => readOrEmpty(path.join(installation.home, name)).includes(".local/bin")).map(
    () => userBinDir(installation),
  );

export async function installToTerminal(installation: Installation): Promise<TerminalInstall> {
  const launcher = writeLauncher(installation);
  if (!launcher) throw new Error("The ostrel command isn't part of this build.");
  if (installation.platform === "win32") {
    const location = path.dirname(launcher);
    await addToUserPath(location, installation.env);
    return { installed: true, location, onPath: true, pathHint: null };
  }
  const location = path.join(userBinDir(installation), "ostrel");
  fs.mkdirSync(path.dirname(location), { recursive: true });
  const existing = fs.lstatSync(location, { throwIfNoEntry: false });
  if (existing && !existing.isSymbolicLink()) {
    throw new Error(`${location} already exists and isn't Ostrel's. Remove it, then try again.`);
  }
  if (existing) fs.unlinkSync(location);
  fs.symlinkSync(launcher, location);
  return terminalInstallStatus(installation);
}

/** The folder comes in a variable, so that nothing in its name is read as PowerShell. */
const ADD_TO_PATH = [
  "$ErrorActionPreference = 'Stop'",
  "$old = [string][Environment]::GetEnvironmentVariable('Path', 'User')",
  "if (($old -split ';') -notcontains $env:OSTREL_BIN) { [Environment]::SetEnvironmentVariable('Path', ($old.TrimEnd(';') + ';' + $env:OSTREL_BIN).TrimStart(';'), 'User') }",
].join("; ");

async function addToUserPath(folder: string, env: NodeJS.ProcessEnv): Promise<void> {
  await promisify(execFile)("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", ADD_TO_PATH], {
    env: { ...env, OSTREL_BIN: folder },
    windowsHide: true,
  });
}
