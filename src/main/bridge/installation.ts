import fs from "node:fs";
import path from "node:path";
import type { App } from "../../platform/contract.ts";

/** Where this copy of the app lies and how it was started. The bridge and the launcher know no more of the system. */
export interface Installation {
  platform: NodeJS.Platform;
  version: string;
  /** The folder of the app's own files. */
  root: string;
  userData: string;
  home: string;
  temp: string;
  executable: string;
  /** The script that the executable was started with, in a development run. */
  entry: string | null;
  env: NodeJS.ProcessEnv;
}

export const installationOf = (app: App): Installation => ({
  platform: process.platform,
  version: app.version,
  root: path.dirname(app.path("resources")),
  userData: app.path("userData"),
  home: app.path("home"),
  temp: app.path("temp"),
  executable: process.execPath,
  entry: app.packaged ? null : path.resolve(process.argv[1]!),
  env: process.env,
});

/** Writes a file that only this user can read, whatever the mode of an earlier one. No reader sees half of it. */
export function writePrivateJson(file: string, value: object): void {
  const temporary = `${file}.tmp`;
  fs.rmSync(temporary, { force: true });
  fs.writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`, { mode: 0o600, flag: "wx" });
  fs.renameSync(temporary, file);
}
