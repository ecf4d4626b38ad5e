/**
 * Tells the app's own writes from those of other programs. The functions of `fs` that write are wrapped once,
 * at start, and remember which path they wrote when; what a folder watcher reports shortly after is then ours.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import path from "node:path";
import { fileURLToPath } from "node:url";

/** How long a noted write explains a reported change. */
const SELF_WRITE_MS = 3000;
const PRUNE_ABOVE = 2000;

/** Absolute path → time of the latest write. */
const recentWrites = new Map<string, number>();
let installed = false;

export function note(target: unknown): void {
  const file = target instanceof URL ? (target.protocol === "file:" ? fileURLToPath(target) : null) : target;
  if (typeof file !== "string") return;
  const now = Date.now();
  recentWrites.set(path.resolve(file), now);
  if (recentWrites.size <= PRUNE_ABOVE) return;
  for (const [written, at] of recentWrites) if (now - at > SELF_WRITE_MS) recentWrites.delete(written);
}

export function wroteRecently(absolute: string, now = Date.now()): boolean {
  const at = recentWrites.get(absolute);
  // A clock that was set back leaves times of the future behind.
  return at !== undefined && Math.abs(now - at) < SELF_WRITE_MS;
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
    wrap(fs, name, positions);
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
    for (const position of positions) note(args[position]);
    return original.apply(this, args);
  };
}
