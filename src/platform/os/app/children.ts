import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";
import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";

/** How long a program may take to end by itself after it was asked to. */
const GRACE_MS = 2000;

/**
 * The app's child programs. On macOS and Linux each leads a process group of its own, so what it starts in turn
 * ends with it, also when it has gone first and left its own children behind.
 */
export class Children {
  readonly #running = new Map<number, ChildProcess>();
  readonly #ending = new Set<Promise<void>>();

  constructor() {
    // However the app ends, nobody stays behind; there is no time left for asking then.
    process.on("exit", () => {
      for (const pid of this.#running.keys()) signal(pid, "SIGKILL");
    });
  }

  spawn(program: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
    const child = spawn(program, args, {
      windowsHide: true,
      ...options,
      shell: false,
      detached: process.platform !== "win32",
    });
    const { pid } = child;
    if (pid === undefined) return child;
    this.#running.set(pid, child);
    child.once("exit", () => {
      // The group keeps its number from being given away only while somebody is in it: end the rest now.
      if (process.platform !== "win32" && signal(pid, "SIGTERM")) void this.#end(pid);
      else this.#running.delete(pid);
    });
    return child;
  }

  /** Asks every program to end, and ends those that don't. */
  async endAll(): Promise<void> {
    for (const pid of this.#running.keys()) void this.#end(pid);
    await Promise.all(this.#ending);
  }

  #end(pid: number): Promise<void> {
    const ending = this.#endGroup(pid).finally(() => {
      this.#running.delete(pid);
      this.#ending.delete(ending);
    });
    this.#ending.add(ending);
    return ending;
  }

  async #endGroup(pid: number): Promise<void> {
    if (process.platform === "win32") {
      const child = this.#running.get(pid);
      if (!child || child.exitCode !== null) return;
      spawn("taskkill", ["/T", "/F", "/PID", String(pid)], { stdio: "ignore", windowsHide: true });
      await Promise.race([once(child, "exit"), wait(GRACE_MS)]);
      return;
    }
    if (!signal(pid, "SIGTERM")) return;
    for (const start = performance.now(); performance.now() - start < GRACE_MS; await wait(20))
      if (!signal(pid, 0)) return;
    signal(pid, "SIGKILL");
  }
}

/** Signals a program with all that it started; false when none of them is left. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(process.platform === "win32" ? pid : -pid, name);
  } catch {
    return false;
  }
}
