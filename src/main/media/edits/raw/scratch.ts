/**
 * The folder in which a model's ffmpeg command runs. It holds copies of the workspace files that its filters name, so
 * the command finds nothing else to read, and whatever it writes stays there until it has been vetted.
 */
import fs from "node:fs";
import path from "node:path";
import {
  copyFile,
  existsInside,
  isRegularFile,
  leadsInside,
  resolveInside,
  toRel,
} from "../../../workspace/index.ts";
import { OperationError } from "../operation-error.ts";
import { isTaken } from "../outputs.ts";
import { refusedFile } from "./guard.ts";

/** The date of every copy, in seconds: one that a filter has written to has another. */
const COPIED = 0;

/** Copies those of the workspace paths that are a file, or a folder of files such as fonts. */
export async function fillScratch(scratch: string, root: string, names: readonly string[]): Promise<void> {
  const isFolder = (name: string) =>
    existsInside(root, name) && fs.statSync(resolveInside(root, name)).isDirectory();
  for (const name of names) {
    if (!isFolder(path.dirname(name))) continue;
    if (existsInside(root, name) && !leadsInside(root, name)) throw refusedFile(name);
    const files = isFolder(name)
      ? fs.readdirSync(resolveInside(root, name)).map((file) => path.join(name, file))
      : [name];
    fs.mkdirSync(path.dirname(resolveInside(scratch, files[0] ?? name)), { recursive: true });
    for (const file of files) {
      const source = resolveInside(root, file);
      if (!isRegularFile(source) || !leadsInside(root, file)) continue;
      const copy = resolveInside(scratch, file);
      await copyFile(source, copy);
      fs.utimesSync(copy, COPIED, COPIED);
    }
  }
}

/** The workspace paths among the names that the command has written. Throws for one that exists in the workspace. */
export function writtenFiles(scratch: string, root: string, names: readonly string[]): string[] {
  const paths = names
    .filter((name) => existsInside(scratch, name))
    .map((name) => toRel(scratch, resolveInside(scratch, name)));
  return [...new Set(paths)].filter((rel) => {
    const stat = fs.statSync(path.join(scratch, rel));
    if (!stat.isFile() || stat.mtimeMs === COPIED) return false;
    if (!isTaken(path.join(root, rel))) return true;
    throw new OperationError(
      `The filter file "${rel}" already exists. Media edits never overwrite a file; choose a new name.`,
    );
  });
}
