import fs from "node:fs";
import path from "node:path";
import type { MediaKind } from "../../shared/workspace/files.ts";

/** The folder at a workspace's top that holds the app's own files. */
export const META_DIR = ".ostrel";

export const LAYOUT = { videos: "videos", components: "components", assets: "assets" } as const;

/** Where media of each kind live, whether imported or generated. */
export const MEDIA_FOLDERS: Readonly<Record<MediaKind, string>> = {
  audio: "assets/audio",
  image: "assets/images",
  video: "assets/video",
};

/** Changes below these names are not reported, and listings skip them. */
export const IGNORED_DIRS: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "out",
  ".DS_Store",
  META_DIR,
]);

/**
 * The guard of every path that comes from a page, a model or another program: answers where a path relative
 * to the workspace lies on the disk, and refuses one that leaves the workspace. Links are not followed.
 */
export function resolveInside(root: string, rel: string, { allowMeta = false } = {}): string {
  const plain = (rel ?? "").replaceAll("\\", "/").replace(/^\/+/, "");
  const absolute = path.resolve(root, plain);
  const inside = path.relative(root, absolute);
  if (inside.startsWith("..") || path.isAbsolute(inside)) {
    throw new Error(`Path is outside the workspace: ${rel}`);
  }
  if (!allowMeta && isMetaName(inside.split(path.sep, 1)[0]!)) {
    throw new Error(`Path is reserved for Ostrel metadata: ${rel}`);
  }
  return absolute;
}

/** Whether something is there at a path of the workspace; a path that may not be used holds nothing. */
export function existsInside(root: string, rel: string): boolean {
  try {
    return fs.existsSync(resolveInside(root, rel));
  } catch {
    return false;
  }
}

/** Whether a path, whether or not something is there yet, is still one of the workspace once links are followed. */
export function leadsInside(root: string, rel: string): boolean {
  try {
    let existing = resolveInside(root, rel);
    while (!hasEntry(existing)) existing = path.dirname(existing);
    const realRoot = fs.realpathSync(root);
    const inside = toRel(realRoot, fs.realpathSync(existing));
    resolveInside(realRoot, inside);
    return !path.isAbsolute(inside);
  } catch {
    return false;
  }
}

/** Also true of a link to nothing. False for a name that can't exist, such as one below a file. */
function hasEntry(file: string): boolean {
  try {
    return Boolean(fs.lstatSync(file));
  } catch {
    return file === path.dirname(file);
  }
}

/**
 * Whether a name at the workspace's top opens the metadata folder. Most disks take any letter case for it;
 * Windows also drops trailing dots and blanks, and reads what follows a ":" as a part of the same file.
 */
export function isMetaName(name: string, platform: NodeJS.Platform = process.platform): boolean {
  const opened = platform === "win32" ? name.replace(/:.*$/, "").replace(/[. ]+$/, "") : name;
  return opened.toUpperCase() === META_DIR.toUpperCase();
}

/** Whether a name is that of one folder, so that it can't lead anywhere else. */
export const isFolderName = (name: unknown): name is string =>
  typeof name === "string" && name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name);

/** The path relative to the root, with "/"; "" for the root itself. */
export const toRel = (root: string, absolute: string): string =>
  path.relative(root, absolute).split(path.sep).join("/");

/** Where a path leads once links are followed; a path to nothing leads to itself. */
export function realPath(file: string): string {
  try {
    return fs.realpathSync(file);
  } catch {
    return file;
  }
}
