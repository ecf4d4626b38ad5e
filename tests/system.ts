/**
 * What this system has for the tests whose subject it is: `test.runIf(hasLinks)`. Only such a test is skipped where its
 * subject is missing. On Linux nothing is.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";

/** Pipes and devices among the files, file modes, the shell `sh`, and signals that a program can answer. */
export const isPosix = process.platform !== "win32";

/** On Windows making a link takes a right, which few people have. */
export const hasLinks = isPosix || canMakeLinks();

function canMakeLinks(): boolean {
  using folder = fs.mkdtempDisposableSync(path.join(os.tmpdir(), "links-"));
  try {
    fs.symlinkSync(folder.path, path.join(folder.path, "link"));
    return fs.lstatSync(path.join(folder.path, "link")).isSymbolicLink();
  } catch {
    return false;
  }
}

/** The mode of a file that was written with this one. Windows keeps none, and says that everybody may do all. */
export const keptMode = (mode: number): number => (isPosix ? mode : 0o666);
