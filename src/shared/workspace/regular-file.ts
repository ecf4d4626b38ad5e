/**
 * Reading files that somebody else has made. A pipe in a document's place would stop the process, and a link to a
 * device fill its memory, so every reader asks first. Links to regular files are followed. Pages never import this.
 */
import fs from "node:fs";

/** Whether a regular file is there: not a folder, a pipe, a device, or a link to nothing. Never throws. */
export function isRegularFile(file: string): boolean {
  try {
    return fs.statSync(file).isFile();
  } catch {
    return false;
  }
}

/**
 * Returns the file's stats, and throws unless it is a regular file: ENOENT when nothing is there. Call it before
 * streaming or copying a workspace file, or handing its path to a library.
 */
export function assertRegularFile(file: string): fs.Stats {
  const stats = fs.statSync(file);
  if (stats.isFile()) return stats;
  const code = stats.isDirectory() ? "EISDIR" : "EINVAL";
  throw Object.assign(new Error(`Not a regular file: ${file}`), { code, path: file });
}

/** `fs.readFileSync` for workspace files: throws as `assertRegularFile` does, and never waits for a writer. */
export function readRegularFile(file: string): Buffer {
  // The system's endless files below /proc pass for regular ones, of size 0.
  return assertRegularFile(file).size === 0 ? Buffer.alloc(0) : fs.readFileSync(file);
}

/** `readRegularFile`, as UTF-8 text. */
export const readRegularText = (file: string): string => readRegularFile(file).toString("utf8");

/**
 * Parses a JSON document. The parser's complaint quotes the text, and goes to the assistant's model too; of a linked
 * document, which may be any private file, it says nothing.
 */
export function readRegularJson(file: string): unknown {
  const text = readRegularText(file);
  try {
    return JSON.parse(text);
  } catch (error) {
    if (fs.lstatSync(file).isSymbolicLink()) throw new Error("It is a link to a file that isn't JSON.");
    throw error;
  }
}
