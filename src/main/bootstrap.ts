/**
 * Puts right what the process may have been started with, before any other module loads: some look at the working
 * folder at once, and the component compiler looks where its own program is.
 */
import fs from "node:fs";
import os from "node:os";

ensureCwd();
pinCompilerExecutable();
// The terminal that reads what the app says may be closed before the app.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

/** The folder that a terminal stands in may have been deleted. */
function ensureCwd(): void {
  try {
    if (fs.statSync(process.cwd()).isDirectory()) return;
  } catch {
    // as good as none
  }
  try {
    process.chdir(process.env.HOME || os.homedir() || os.tmpdir());
  } catch {
    // The app works without one.
  }
}

/** A program that another app has named and that isn't there any more would be taken in place of the compiler's own. */
function pinCompilerExecutable(): void {
  const named = process.env.ESBUILD_BINARY_PATH;
  if (named && !fs.existsSync(named)) delete process.env.ESBUILD_BINARY_PATH;
}
