/** What the model may read, where tools and undoing may write, and what follows a write. */
import fs from "node:fs";
import path from "node:path";
import { stageForPath } from "../../shared/workspace/workflow.ts";
import { leadsInside, realPath, resolveInside, toRel, type Workspace } from "../workspace/index.ts";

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

/**
 * Refuses a path that a link leads out of the workspace. A received folder may link to any file of this computer, and
 * tell the model to read or change it. Only pictures, sound and footage are used through such links.
 */
export function requireOwnFile(root: string, rel: string): void {
  resolveInside(root, rel); // Has sentences of its own.
  if (!leadsInside(root, rel)) throw new Error(`Path leads outside the workspace through a link: ${rel}`);
}

/** Also in the spellings that Windows takes for it. */
const GIT_FOLDER = /(^|\/)(\.git[. ]*(:[^/]*)?|git~\d)(\/|$)/i;

/** Like `outputPath`, for a file that is changed, moved or deleted. Ask right before the write: links come and go. */
export function writablePath(root: string, given: string): string {
  const rel = outputPath(root, given);
  requireOwnFile(root, rel);
  return rel;
}

/**
 * Like `normalisePath`, for a new media file, whose folder may be a link to another disk. Refuses Git's folder, whose
 * files run commands; also where a link leads into it.
 */
export function outputPath(root: string, given: string): string {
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
