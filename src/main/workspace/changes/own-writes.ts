/**
 * Tells of the app's own writes, so that whatever else a folder watcher reports is known to come from another program,
 * and so that they are known also where the disk tells of no change. The functions of `fs` that write are wrapped once,
 * at start.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { Listeners } from "../../../shared/base/listeners.ts";

/**
 * Called with the absolute path of each file that the app has just written, moved or removed; of a document also right
 * before it is written, when it may still hold what another program has made of it.
 */
export const ownWrites = new Listeners<[file: string, isDone: boolean]>();

let installed = false;

export function note(target: unknown, isDone = true): void {
  const file = target instanceof URL ? fileURLToPath(target) : target;
  if (typeof file === "string") ownWrites.emit(path.resolve(file), isDone);
}

/** Operation → positions of the arguments that name what it changes. */
const WRITES = {
  writeFile: [0],
  appendFile: [0],
  rm: [0],
  unlink: [0],
  rename: [0, 1],
  copyFile: [1],
  cp: [1],
} as const;

export function installWriteTracking(): void {
  if (installed) return;
  installed = true;
  for (const [name, positions] of Object.entries(WRITES)) {
    wrap(fs, `${name}Sync`, positions);
    wrap(fs.promises, name, positions);
  }
  // `import { writeFile } from "node:fs"` holds a copy of its own until it is told.
  syncBuiltinESMExports();
}

function wrap(module: object, name: string, positions: readonly number[]): void {
  const functions = module as Record<string, (...args: unknown[]) => unknown>;
  const original = functions[name]!;
  functions[name] = function (this: unknown, ...args: unknown[]) {
    const done = (result: unknown) => {
      for (const position of positions) note(args[position]);
      return result;
    };
    const result = original.apply(this, args);
    return result instanceof Promise ? result.then(done) : done(result);
  };
}
