/** The launcher: a small script that runs the `ostrel` client, where the build has one, with the app's own executable. */
import fs from "node:fs";
import path from "node:path";
import type { SetupOptions } from "../agent-docs/index.ts";
import { isRegularFile } from "../workspace/index.ts";
import { writePrivateJson, type Installation } from "./installation.ts";

const LAUNCH_FILE = "agent-launch.json";
const NOTICE = "Ostrel's command for AI agents. Written by Ostrel on every start; don't edit.";

export const launcherPath = ({ userData, platform }: Installation): string =>
  path.join(userData, "bin", platform === "win32" ? "ostrel.cmd" : "ostrel");

export const cliScriptPath = ({ root }: Installation): string => path.join(root, "out", "cli", "index.mjs");

export function availableLauncher(installation: Installation): string | null {
  const launcher = launcherPath(installation);
  return fs.existsSync(launcher) && fs.existsSync(cliScriptPath(installation)) ? launcher : null;
}

function agentTypesDir({ root }: Installation): string | null {
  const folder = path.join(root, "build", "component-types");
  return fs.existsSync(folder) ? folder : null;
}

/** What a workspace's agent documents take from this installation. */
export const setupOptions = (installation: Installation): SetupOptions => ({
  cli: availableLauncher(installation),
  typesDir: agentTypesDir(installation),
});

/** Writes the launch info, and the launcher when its text has changed. Null when the build has no client. */
export function writeLauncher(installation: Installation): string | null {
  const launcher = launcherPath(installation);
  fs.mkdirSync(path.dirname(launcher), { recursive: true });
  writePrivateJson(path.join(installation.userData, LAUNCH_FILE), launchInfo(installation));
  if (!fs.existsSync(cliScriptPath(installation))) return null;
  const script = launcherScript(installation);
  if (readOrEmpty(launcher) !== script) {
    fs.rmSync(launcher, { force: true }); // Only a new file gets the mode.
    fs.writeFileSync(launcher, script, { mode: 0o755 });
  }
  return launcher;
}

/** Tells the client how to start the app when no bridge answers. */
export function launchInfo({ platform, executable, entry, env, version: appVersion }: Installation) {
  if (entry) return { command: executable, args: [entry, "--open-workspace"], appVersion };
  if (platform === "darwin") {
    return { command: "/usr/bin/open", args: ["-a", path.posix.join(executable, "../../..")], appVersion };
  }
  return { command: env.APPIMAGE || executable, args: ["--open-workspace"], appVersion };
}

export function launcherScript(installation: Installation): string {
  const isBatch = installation.platform === "win32";
  const paths = [installation.userData, installation.executable, cliScriptPath(installation)];
  const [home, executable, script] = paths.map(isBatch ? (one) => one.replaceAll("%", "%%") : posixQuote);
  const lines = isBatch
    ? [
        "@echo off",
        `rem ${NOTICE}`,
        "setlocal",
        `set "OSTREL_HOME=${home}"`,
        `"${executable}" "${script}" %*`,
      ]
    : ["#!/bin/sh", `# ${NOTICE}`, `export OSTREL_HOME=${home}`, `exec ${executable} ${script} "$@"`];
  return [...lines, ""].join(isBatch ? "\r\n" : "\n");
}

const posixQuote = (value: string): string => `'${value.replaceAll("'", "'\\''")}'`;

/** A file's text; empty when it is missing or can't be read. */
export function readOrEmpty(file: string): string {
  try {
    return isRegularFile(file) ? fs.readFileSync(file, "utf8") : "";
  } catch {
    return "";
  }
}
