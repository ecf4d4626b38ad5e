import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Installation } from "../installation.ts";

/** An installation without a client, in a temporary folder that is also its home. */
export function temporaryInstallation(userData = "data", fields: Partial<Installation> = {}) {
  const root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-")));
  const installation: Installation = {
    platform: process.platform,
    version: "1.2.3",
    root,
    userData: path.join(root, userData),
    home: root,
    temp: root,
    executable: process.execPath,
    entry: null,
    env: {},
    ...fields,
  };
  return { ...installation, [Symbol.dispose]: () => fs.rmSync(root, { recursive: true }) };
}
