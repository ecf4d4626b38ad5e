/** Which files the videos and the code of a workspace name, so that none of them is taken away. */
import { posix } from "node:path";
import { isTracked } from "../../shared/assistant/reviews.ts";
import type { WorkspaceDb } from "./database/index.ts";
import { existsInside, LAYOUT } from "./paths.ts";
import type { Workspace } from "./workspace.ts";

const SCRIPT_ENDING = /\.[jt]sx?$/;
const isCode = (rel: string): boolean => /\.([jt]sx?|css)$/.test(rel);

/** Whether a file's text may name others. */
export const mayName = (rel: string): boolean => isTracked(rel) || isCode(rel);

/** Path → text of every document and every piece of code. What can't be read names nothing. */
export function namingTexts(workspace: Workspace): Map<string, string> {
  const texts = new Map<string, string>();
  // A linked folder is entered only by its own name.
  for (const folder of ["", LAYOUT.videos, LAYOUT.components]) {
    for (const { path } of workspace.walk(folder, mayName)) {
      try {
        texts.set(path, workspace.readText(path));
      } catch {
        // A pipe, or a file that has just gone.
      }
    }
  }
  return texts;
}

/**
 * Whether a file's text uses another: by its path from the workspace's top or from the file's own folder. Media count
 * by their name alone, because a component may put the path together. A storyboard also names components that are yet
 * to be written, so only timelines and code use them.
 */
export function isNamedIn([file, text]: readonly [string, string], path: string): boolean {
  if (file === path) return false;
  if (!SCRIPT_ENDING.test(path)) {
    const name = posix.extname(path) && !isTracked(path) ? posix.basename(path) : path;
    const spellings = [name, encodeURI(name)].map(RegExp.escape).join("|");
    return new RegExp(`(^|[^\\w.-])(${spellings})`).test(text);
  }
  if (!isCode(file) && posix.basename(file) !== "video.json") return false;
  const target = path.replace(SCRIPT_ENDING, "");
  return (
    text.includes(path) ||
    text
      .matchAll(/["'`](\.\.?\/[^"'`\n]*)/g)
      .some(([, name]) => posix.join(posix.dirname(file), name!).replace(SCRIPT_ENDING, "") === target)
  );
}

/** The text of a file, and of all code that it names, directly or through others. */
export function usedTexts(workspace: Workspace, path: string): [file: string, text: string][] {
  const texts = [...namingTexts(workspace)];
  const used = new Set(texts.filter(([file]) => file === path));
  for (const text of used) {
    for (const other of texts) if (isCode(other[0]) && isNamedIn(text, other[0])) used.add(other);
  }
  return [...used];
}

/**
 * Closes the review of a file that the user keeps. One that has moved keeps its new name, also in the texts to which
 * other changes can still be undone, and so do the files that the kept one uses under their new names.
 */
export function acceptReview(workspace: Workspace, path: string): void {
  const { db } = workspace;
  const movedFrom = db.getReview(path)?.movedFrom;
  db.resolveReview(path);
  if (movedFrom) renameInBaselines(db, movedFrom, path);
  const moved = db.listReviews().filter((row) => row.movedFrom);
  if (moved.length === 0 || !mayName(path) || !existsInside(workspace.root, path)) return;
  const kept = [path, workspace.readText(path)] as const;
  for (const row of moved) {
    if (!isNamedIn(kept, row.path) || isNamedIn(kept, row.movedFrom!)) continue;
    // Only the name of a picture has changed.
    if (row.baselineExists) db.keepName(row.path);
    else db.resolveReview(row.path);
    renameInBaselines(db, row.movedFrom!, row.path);
  }
}

function renameInBaselines(db: WorkspaceDb, from: string, to: string): void {
  for (const other of db.listReviews().filter(({ baselineExists }) => baselineExists)) {
    const text = withNewName([other.movedFrom ?? other.path, other.baseline], from, to);
    if (text !== other.baseline) db.setReviewBaseline(other.path, text);
  }
}

function withNewName([file, text]: readonly [string, string], from: string, to: string): string {
  const spellings = (path: string) => {
    const relative = posix.relative(posix.dirname(file), path);
    const beside = relative.startsWith(".") ? relative : `./${relative}`;
    return [path, relative, beside, beside.replace(SCRIPT_ENDING, "")];
  };
  const [old, next] = [spellings(from), spellings(to)];
  return text.replaceAll(/(?<=(["'`]))[^"'`\n]+(?=\1)/g, (name) => next[old.indexOf(name)] ?? name);
}
