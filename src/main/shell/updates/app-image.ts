import { spawn } from "node:child_process";
import { chmod, copyFile, realpath, rename, rm } from "node:fs/promises";
import path from "node:path";

/**
 * The installed app, which on Linux is one file. A running copy goes on with the file that it was started from,
 * also when another one has taken its name.
 */
export class AppImage {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  /** Lays a new app beside this one, so that quitting needn't wait for a large copy. */
  async stage(download: string): Promise<void> {
    const staged = await this.#staged();
    await move(download, staged);
    await chmod(staged, 0o755);
  }

  /** Puts what was staged in the app's place. */
  async replace(): Promise<void> {
    await rename(await this.#staged(), await realpath(this.#file));
  }

  /** The new copy waits for the running one to end. */
  start(): void {
    const started = spawn(this.#file, { detached: true, stdio: "ignore" });
    started.on("error", (error) => console.error("[updater] couldn't start Ostrel again:", error.message));
    started.unref();
  }

  async #staged(): Promise<string> {
    const file = await realpath(this.#file);
    return path.join(path.dirname(file), `.${path.basename(file)}.update`);
  }
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await copyFile(from, to);
    await rm(from);
  }
}
