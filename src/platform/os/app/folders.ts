import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";

/** Written by packaging beside the entry script, with `version` and `serviceUrl`. Its presence is what makes an app a packaged one. */
const BUILD_RECORD = "build-record.json";

export interface Build {
  packaged: boolean;
  version: string;
  serviceUrl: string | undefined;
  /** The folder that the app's own files are installed in. */
  root: string;
}

export function readBuild(entry: string): Build {
  const record = join(dirname(entry), BUILD_RECORD);
  let root = dirname(entry);
  while (!existsSync(join(root, "package.json")) && dirname(root) !== root) root = dirname(root);
  const packaged = existsSync(record);
  const { version, serviceUrl } = readRecord(record);
  return {
    packaged,
    version: version || readRecord(join(root, "package.json")).version || "0.0.0",
    serviceUrl,
    root,
  };
}

function readRecord(file: string): { version?: string; serviceUrl?: string } {
  try {
    return JSON.parse(readFileSync(file, "utf8")) ?? {};
  } catch {
    return {};
  }
}

/** Where programs keep a person's settings on this system. */
export function settingsFolder(
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  if (platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (platform === "win32") return environment.APPDATA || join(homedir(), "AppData", "Roaming");
  return absolute(environment.XDG_CONFIG_HOME) ?? join(homedir(), ".config");
}

/** Where programs for the desktop are announced on Linux. */
export const applicationsFolder = () =>
  join(absolute(process.env.XDG_DATA_HOME) ?? join(homedir(), ".local", "share"), "applications");

const absolute = (folder: string | undefined) => (folder && isAbsolute(folder) ? folder : undefined);
