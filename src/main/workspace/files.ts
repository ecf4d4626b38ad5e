import fs from "node:fs";
import path from "node:path";
import { assetKind, LISTING_LIMIT, type AssetEntry, type FileEntry } from "../../shared/workspace/files.ts";
import { IGNORED_DIRS, LAYOUT, resolveInside, toRel } from "./paths.ts";

/** What the file system says of a file or folder, links followed. */
export function entry(root: string, absolute: string): FileEntry {
  const stat = fs.statSync(absolute);
  return {
    path: toRel(root, absolute),
    name: path.basename(absolute),
    kind: stat.isDirectory() ? "directory" : "file",
    size: stat.size,
    updatedAt: stat.mtime.toISOString(),
  };
}

/** One folder's content: folders first, each group by name. */
export function listDir(root: string, relDir = ""): FileEntry[] {
  const folder = resolveInside(root, relDir);
  return listed(folder)
    .flatMap((item) => entryIfThere(root, path.join(folder, item.name)) ?? [])
    .sort((a, b) => (a.kind === b.kind ? a.name.localeCompare(b.name) : a.kind === "directory" ? -1 : 1));
}

export function walk(
  root: string,
  relDir = "",
  filter: (rel: string) => boolean = () => true,
  limit = LISTING_LIMIT,
): FileEntry[] {
  const files: FileEntry[] = [];
  const visit = (folder: string, items: fs.Dirent[]): void => {
    for (const item of items) {
      const absolute = path.join(folder, item.name);
      if (item.isDirectory()) {
        if (files.length < limit) visit(absolute, readable(absolute));
      } else if (filter(toRel(root, absolute))) {
        const file = entryIfThere(root, absolute);
        // A link to a folder could lead round in a circle.
        if (file?.kind === "file") files.push(file);
      }
    }
  };
  const start = resolveInside(root, relDir);
  visit(start, listed(start));
  return files;
}

export const listAssets = (root: string): AssetEntry[] =>
  walk(root, LAYOUT.assets).map((file) => ({ ...file, assetKind: assetKind(file.name) }));

/** A folder's entries without the hidden ones; none when nothing is there. */
function listed(folder: string): fs.Dirent[] {
  if (!fs.existsSync(folder)) return [];
  return fs
    .readdirSync(folder, { withFileTypes: true })
    .filter((item) => !item.name.startsWith(".") && !IGNORED_DIRS.has(item.name));
}

/** One folder that may not be read doesn't spoil the listing of the others. */
function readable(folder: string): fs.Dirent[] {
  try {
    return listed(folder);
  } catch {
    return [];
  }
}

/** Null for a link to nothing, and for a file that went away meanwhile. */
function entryIfThere(root: string, absolute: string): FileEntry | null {
  try {
    return entry(root, absolute);
  } catch {
    return null;
  }
}
