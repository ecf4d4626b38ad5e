/**
 * Puts right what the process may have been started with, before any other module loads: some look at the working
 * folder at once, and the component compiler looks where its own program is.
 */
import fs from "node:fs";
import http from "node:http";
import os from "node:os";

ensureCwd();
pinCompilerExecutable();
applyProxy();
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

/** Sends what goes to the internet through the computer's proxy. The computer itself is always reached directly. */
function applyProxy(): void {
  const { https_proxy, HTTPS_PROXY, no_proxy, NO_PROXY } = process.env;
  const named = https_proxy || HTTPS_PROXY;
  if (!named) return;
  try {
    http.setGlobalProxyFromEnv({
      https_proxy: named.includes("://") ? named : `http://${named}`,
      no_proxy: `${no_proxy || NO_PROXY || ""},localhost,127.0.0.1,::1`,
    });
  } catch (error) {
    console.error("The proxy that https_proxy names can't be used.", error);
  }
}
