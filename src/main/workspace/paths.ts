import fs from "node:fs";
import path from "node:path";
import { decoded } from "../../shared/addresses.ts";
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
export function resolveInside(
  root: string,
  rel: string,
  { allowMeta = false, platform = process.platform } = {},
): string {
  const plain = (rel ?? "").replaceAll("\\", "/").replace(/^\/+/, "");
  const inside = path.relative(root, path.resolve(root, plain));
  if (isOutside(inside)) {
    throw new Error(`Path is outside the workspace: ${rel}`);
  }
  if (platform === "win32" && inside.split(path.sep).some(isRefusedByWindows)) {
    throw new Error(`Path has a name that Windows doesn't allow: ${rel}`);
  }
  const absolute = withFullNames(root, inside);
  if (!allowMeta && isMetaName(toRel(root, absolute).split("/", 1)[0]!)) {
    throw new Error(`Path is reserved for Ostrel metadata: ${rel}`);
  }
  return absolute;
}

/**
 * Windows also opens a file by a short name, such as "SCRIPT~1.JSO", which no guard would know. A link keeps the name
 * that it was given: its full one can't be asked for.
 */
function withFullNames(root: string, inside: string): string {
  if (!inside.includes("~")) return path.resolve(root, inside);
  return inside.split(path.sep).reduce((folder, name) => {
    const file = path.join(folder, name);
    return statsOf(file)?.isSymbolicLink() ? file : path.join(folder, path.basename(realPath(file)));
  }, root);
}

/** The names under which Windows has its devices, in every folder and with any ending. */
export const WINDOWS_DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³]) *(\.|$)/i;

/**
 * The name with "_" for whatever Windows, and the disks that it shares with others, refuse. They don't always say so:
 * "nul.txt" is a device, "a.txt:b" a hidden part of "a.txt", and "a.txt." is "a.txt" itself.
 */
export const portableName = (name: string): string =>
  // oxlint-disable-next-line no-control-regex
  name.replace(/[<>:"|?*\\\x01-\x1f]|[. ]$/g, "_").replace(WINDOWS_DEVICE, "_$&");

/** Whether Windows can't have a file of this name. */
export const isRefusedByWindows = (name: string): boolean => portableName(name) !== name;

/**
 * The path of the file that a component names. It may have encoded the path itself, also of an address: so while nothing
 * has the name as it stands, the decoded one counts.
 */
export function namedPath(root: string, rel: string): string {
  const plain = decoded(rel);
  return plain === rel || existsInside(root, rel) ? rel : namedPath(root, plain);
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
    resolveInside(fs.realpathSync.native(root), followLinks(root, rel));
    return true;
  } catch {
    return false;
  }
}

/**
 * The path that a file has without any link in it, whether or not it is there yet; one outside the workspace begins with
 * "..". Throws where a link leads to nothing.
 */
export function followLinks(root: string, rel: string): string {
  const file = resolveInside(root, rel);
  let existing = file;
  while (!statsOf(existing) && existing !== path.dirname(existing)) existing = path.dirname(existing);
  const real = path.join(fs.realpathSync.native(existing), path.relative(existing, file));
  return toRel(fs.realpathSync.native(root), real);
}

/**
 * The name that reviews know a file by, so that one reached through a link within the workspace has one review. A path
 * that leads outside stays as it is.
 */
export const withoutLinks = (root: string, rel: string): string =>
  leadsInside(root, rel) ? followLinks(root, rel) : rel;

/** Those of a link itself. Undefined also for a name that can't exist, such as one below a file. */
function statsOf(file: string): fs.Stats | undefined {
  try {
    return fs.lstatSync(file);
  } catch {
    return undefined;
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

/** Whether a path relative to a folder leads out of it. Between two drives of Windows there is no relative one. */
export const isOutside = (rel: string): boolean => rel.startsWith("..") || path.isAbsolute(rel);

/** The path relative to the root, with "/"; "" for the root itself. */
export const toRel = (root: string, absolute: string): string =>
  path.relative(root, absolute).split(path.sep).join("/");

/**
 * Where a path leads once links are followed; a path to nothing leads to itself. The system is asked, because only it
 * knows that "c:\\OSTREL~1" and "C:\\Ostrel films" are one folder.
 */
export function realPath(file: string): string {
  try {
    return fs.realpathSync.native(file);
  } catch {
    return file;
  }
}
