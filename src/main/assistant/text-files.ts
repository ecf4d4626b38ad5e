/** How the assistant and the review tell text from other files, and where they may write. */
import fs from "node:fs";
import path from "node:path";
import { stageForPath } from "../../shared/workspace/workflow.ts";
import { realPath, resolveInside, toRel, type Workspace } from "../workspace/index.ts";

/** The largest file that tools read as text, and that the tracker of outside edits remembers. */
export const MAX_FILE_BYTES = 512 * 1024;

/** Stands for the content of what is no regular file, or isn't valid UTF-8. */
export const NOT_TEXT = Symbol("not text");

const PIECE_BYTES = 64 * 1024;

/** Returns a file's text, or null when it is missing. Stops at the first invalid byte, so footage costs little. */
export function readUtf8(file: string): string | null | typeof NOT_TEXT {
  const stat = statOf(file);
  if (!stat) return null;
  if (!stat.isFile()) return NOT_TEXT;
  const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
  const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, stat.size + 1));
  const descriptor = fs.openSync(file, "r");
  try {
    let text = "";
    for (let length; (length = fs.readSync(descriptor, piece)) > 0;) {
      text += decoder.decode(piece.subarray(0, length), { stream: true });
    }
    return text + decoder.decode();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ERR_ENCODING_INVALID_ENCODED_DATA") return NOT_TEXT;
    throw error;
  } finally {
    fs.closeSync(descriptor);
  }
}

/** The text of a file that is small and has no zero byte near its start; else null. Invalid bytes read as U+FFFD. */
export function readSmallText(file: string): string | null {
  const stat = statOf(file);
  if (!stat?.isFile() || stat.size > MAX_FILE_BYTES) return null;
  const bytes = fs.readFileSync(file);
  return bytes.subarray(0, 4096).includes(0) ? null : bytes.toString("utf8");
}

/** Undefined when nothing is there, also where a file stands in the place of a folder on the way. */
export function statOf(file: string): fs.Stats | undefined {
  try {
    return fs.statSync(file, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOTDIR") return undefined;
    throw error;
  }
}

/**
 * A path as guards, claims and reviews know it: relative, with "/", and in the letter case that it has on disk.
 * Otherwise "Videos/a/VIDEO.json" would open a locked file on most disks.
 */
export function normalisePath(root: string, given: string): string {
  let folder = root;
  for (const name of toRel(root, resolveInside(root, given)).split("/")) {
    folder = path.join(folder, nameOnDisk(folder, name));
  }
  return toRel(root, folder);
}

function nameOnDisk(folder: string, name: string): string {
  if (!name || !fs.existsSync(path.join(folder, name))) return name;
  const names = fs.readdirSync(folder);
  const folded = (text: string) => text.normalize().toUpperCase();
  return names.includes(name) ? name : (names.find((other) => folded(other) === folded(name)) ?? name);
}

/** Also in the spellings that Windows takes for it. */
const GIT_FOLDER = /(^|\/)(\.git[. ]*(:[^/]*)?|git~\d)(\/|$)/i;

/** Like `normalisePath`, and refuses Git's folder, whose files run commands; also where a link leads into it. */
export function writablePath(root: string, given: string): string {
  const rel = normalisePath(root, given);
  let existing = path.join(root, rel);
  while (existing !== root && !fs.existsSync(existing)) existing = path.dirname(existing);
  if (GIT_FOLDER.test(rel) || GIT_FOLDER.test(toRel(realPath(root), realPath(existing)))) {
    throw new Error(`Path is reserved for Git: ${given}`);
  }
  return rel;
}

/** Copies the heading of each brief among the paths into its video's title. */
export function retitleVideos(workspace: Workspace, paths: readonly string[]): void {
  for (const owner of paths.map(stageForPath)) {
    try {
      if (owner?.stage === "brief") workspace.syncBriefToVideo(owner.slug!);
    } catch {
      // The brief itself is written; a missing or broken video.json has no title to follow it.
    }
  }
}
