import { randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { assertRegularFile } from "../../shared/workspace/regular-file.ts";
import { metaFolder, metaPath } from "./meta.ts";
import { note } from "./changes/own-writes.ts";
import { META_DIR, realPath } from "./paths.ts";

/**
 * Writes a file of a workspace so that a full disk or a killed process leaves the old one whole: the new
 * content goes into a temporary file, which then takes the name. Where that is refused (another disk, a
 * folder that may not change, a file that Windows holds open) it is written in place. A link stays a link,
 * and the mode stays. Synchronous, so that nothing comes between reading a document and writing it back.
 */
export function writeFile(file: string, data: string | Uint8Array): void {
  note(file, false);
  const real = realPath(file);
  // It would create a file wherever the link's author chose.
  if (isLink(real))
    throw new Error(`${file} is a link to a file that isn't there. Restore that file, or delete the link.`);
  // A link to a device would have the device replaced.
  const mode = fs.existsSync(real) ? assertRegularFile(real).mode : undefined;
  if (mode !== undefined) refuseReadOnly(real, mode);
  if (!replace(real, data, mode)) fs.writeFileSync(real, data);
  note(file); // What was written by now is the file that a link leads to.
}

/** The text of a workspace's JSON files: indented by two blanks, no line break at the end. */
export const jsonText = (value: unknown): string => JSON.stringify(value, null, 2);

export const writeJson = (file: string, value: unknown): void => writeFile(file, jsonText(value));

/** Call before writing a generated file under a fixed name: a link that came with the folder may lead anywhere. */
export function removeLink(file: string): void {
  if (isLink(file)) fs.rmSync(file);
}

const PART = ".part-";

/**
 * A free name on the same disk as the file, from where it can be renamed to it: in the temporary folder of the
 * workspace that holds the file, or else beside it.
 */
export const temporaryFor = (file: string, extension = ""): string =>
  path.join(temporaryFolder(path.dirname(file)), `${PART}${randomUUID()}${extension}`);

function temporaryFolder(beside: string): string {
  try {
    const root = workspaceAbove(beside);
    if (!root || fs.statSync(path.join(root, META_DIR)).dev !== fs.statSync(beside).dev) return beside;
    return metaFolder(root, "tmp");
  } catch {
    return beside;
  }
}

function workspaceAbove(folder: string): string | null {
  if (fs.lstatSync(path.join(folder, META_DIR), { throwIfNoEntry: false })?.isDirectory()) return folder;
  const parent = path.dirname(folder);
  return parent === folder ? null : workspaceAbove(parent);
}

/** Failures that say "not by this way", unlike a full disk, where writing in place would lose the old file. */
const REFUSED = new Set(["EACCES", "EBUSY", "EEXIST", "ENOENT", "ENOTDIR", "EPERM", "EROFS", "EXDEV"]);

function replace(target: string, data: string | Uint8Array, mode: number | undefined): boolean {
  const temporary = temporaryFor(target);
  try {
    fs.writeFileSync(temporary, data, { flag: "wx" });
    // Only where it must: Windows' disks in WSL can refuse it, and have one mode for all.
    if (mode !== undefined && mode !== fs.statSync(temporary).mode) fs.chmodSync(temporary, mode);
    fs.renameSync(temporary, target);
    return true;
  } catch (error) {
    if (fs.existsSync(temporary)) fs.rmSync(temporary);
    if (REFUSED.has((error as NodeJS.ErrnoException).code ?? "")) return false;
    throw error;
  }
}

/** A name can be replaced although the file behind it may not be written, so ask first. */
function refuseReadOnly(file: string, mode: number): void {
  fs.closeSync(fs.openSync(file, "r+"));
  if (mode & 0o222) return;
  // The system lets an administrator write it all the same.
  const message = `EACCES: permission denied, open '${file}'`;
  throw Object.assign(new Error(message), { code: "EACCES", syscall: "open", path: file });
}

/** Of a real path, only a link to something missing is one. */
export const isLink = (file: string): boolean =>
  fs.lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

const LEFT_BEHIND_MS = 60 * 60 * 1000;

/** Removes what a killed process left in the temporary folder. A long copy still changes, so it is spared. */
export function clearTemporary(root: string): void {
  try {
    const folder = metaPath(root, "tmp");
    for (const name of fs.readdirSync(folder)) {
      const file = path.join(folder, name);
      if (name.startsWith(PART) && Date.now() - fs.lstatSync(file).mtimeMs > LEFT_BEHIND_MS) fs.rmSync(file);
    }
  } catch {
    // Nothing there yet, or another window clears it too; what stays does no harm.
  }
}
