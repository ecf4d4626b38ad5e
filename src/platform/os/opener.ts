import { spawn, type SpawnOptions } from "node:child_process";
import { dirname, isAbsolute, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { Opener, TestSeam } from "../contract.ts";
import { runProgram } from "./program.ts";

/** A starter that still runs after this has handed over; some of them stay as long as the program that they started. */
const HANDED_OVER_MS = 3000;

/**
 * Whole addresses and absolute paths are all that reaches a program's arguments, so none of them begins with a dash
 * and could pass for an option.
 */
export function createOpener(options: { tests?: TestSeam } = {}): Opener {
  const heard = options.tests?.openedOutside;
  return {
    async openUrl(url) {
      const address = new URL(url).href;
      if (heard) return heard({ action: "openUrl", target: address });
      const windows = ["rundll32", "url.dll,FileProtocolHandler", address];
      await open(address, { linux: ["xdg-open", address], darwin: ["open", address], win32: windows });
    },
    async openPath(path) {
      const target = resolve(path);
      if (heard) return heard({ action: "openPath", target });
      await open(target, {
        linux: ["xdg-open", target],
        darwin: ["open", target],
        win32: ["explorer", `"${target}"`],
      });
    },
    async reveal(path) {
      const target = resolve(path);
      if (heard) return heard({ action: "reveal", target });
      if (process.platform === "linux" && (await revealInFileManager(target))) return;
      const folder = dirname(target);
      await open(target, {
        linux: ["xdg-open", folder],
        darwin: ["open", "-R", target],
        win32: ["explorer", `/select,"${target}"`],
      });
    },
  };
}

/** Asks the file manager itself: it alone can show the file selected in its folder. */
async function revealInFileManager(path: string): Promise<boolean> {
  const address = pathToFileURL(path).href.replaceAll("'", "%27");
  const outcome = await runProgram("gdbus", [
    ...["call", "--session", "--timeout", "5", "--dest", "org.freedesktop.FileManager1"],
    ...[
      "--object-path",
      "/org/freedesktop/FileManager1",
      "--method",
      "org.freedesktop.FileManager1.ShowItems",
    ],
    ...[`['${address}']`, ""],
  ]);
  return outcome?.code === 0;
}

async function open(target: string, commands: Partial<Record<NodeJS.Platform, string[]>>): Promise<void> {
  const command = commands[process.platform] ?? commands.linux;
  const [program, ...args] = command as [string, ...string[]];
  // What opens belongs to the person and stays when the app ends.
  const options: SpawnOptions = {
    stdio: "ignore",
    detached: process.platform !== "win32",
    windowsVerbatimArguments: program === "explorer",
  };
  const starter = spawn(program, args, options);
  starter.unref();
  await new Promise<void>((done, fail) => {
    const refuse = () => fail(new Error(`This computer has no program that opens ${target}.`));
    const timer = setTimeout(done, HANDED_OVER_MS);
    starter.once("error", refuse);
    starter.once("exit", (code) => {
      clearTimeout(timer);
      // Explorer answers 1 also when all went well. In WSL it opens paths for xdg-open, which makes a 4 of that.
      const isExplorersInWsl = code === 4 && isAbsolute(target) && process.env.WSL_DISTRO_NAME;
      if (code === 0 || program === "explorer" || isExplorersInWsl) done();
      else refuse();
    });
  });
}
