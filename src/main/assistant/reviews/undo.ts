/**
 * Undoes changes: every file gets back the text and the name that it had, and what is new goes. Whatever the videos and
 * the code name afterwards is there, also when only a part of the changes was undone.
 */
import fs from "node:fs";
import { dirname } from "node:path";
import {
  freeName,
  isLink,
  isNamedIn,
  isRegularFile,
  mayName,
  namingTexts,
  resolveInside,
  toRel,
  type ReviewRow,
  type Workspace,
} from "../../workspace/index.ts";
import { retitleVideos, writablePath } from "../paths.ts";
import { statOf } from "../text-files.ts";
import { closeReview, isMovedMedia, isNew, openReviews, originOf, readCurrent } from "./recording.ts";

/**
 * Undoes one file's change, or all, and returns the paths concerned. What another file names under its new name stays
 * there, and waits on. Stops at the first that can't be written.
 */
export function undoReview(workspace: Workspace, path?: string): string[] {
  const open = [...openReviews(workspace)];
  const undo = new Undo(workspace);
  for (const row of open) if (!path || row.path === path) undo.add(row);
  const undone = undo.run(open);
  const [used] = undo.users;
  if (used && undone.length === 0) {
    throw new Error(`${used[0]} is still used by ${used[1]}. Undo or change that first, or keep the file.`);
  }
  return undone;
}

/** Writes the text of a file of which a part was undone. */
export function restoreText(workspace: Workspace, path: string, text: string): void {
  const undo = new Undo(workspace);
  undo.plan(path, text);
  undo.run([...openReviews(workspace)]);
}

class Undo {
  /** Files that stay where they are, because another names them: path → that other file. */
  readonly users = new Map<string, string>();
  readonly #workspace: Workspace;
  readonly #rows: ReviewRow[] = [];
  /** What files are going to hold; null for one that goes. */
  readonly #planned = new Map<string, string | null>();
  /** What the videos and the code are going to say. */
  readonly #texts: Map<string, string>;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.#texts = namingTexts(workspace);
  }

  add(row: ReviewRow): void {
    this.#rows.push(row);
    if (isMovedMedia(row)) return;
    const isText = typeof readCurrent(this.#workspace, row.path) === "string";
    if (isText && !this.#planned.has(row.path)) this.plan(row.path, null);
    if (row.baselineExists) this.plan(this.#homeOf(row), row.baseline);
  }

  /** Where a file's old text goes. Two files may have had the same name, one after the other: the second stays. */
  #homeOf(row: ReviewRow): string {
    const isFree = (path: string) => typeof this.#planned.get(path) !== "string";
    const free = () => toRel(this.#workspace.root, freeName(this.#file(row.path)));
    return [originOf(row), row.path].find(isFree) ?? free();
  }

  plan(path: string, text: string | null): void {
    this.#planned.set(path, text);
    if (text === null) this.#texts.delete(path);
    else if (mayName(path)) this.#texts.set(path, text);
  }

  /** Takes all open reviews, and returns the paths of what was undone. */
  run(open: readonly ReviewRow[]): string[] {
    // A file that stays or returns may name others.
    while (this.#rows.some((row) => this.#spare(row)) || open.some((row) => this.#bringBack(row)));
    try {
      this.#write();
    } finally {
      retitleVideos(this.#workspace, [...this.#planned.keys()]);
    }
    return this.#rows.flatMap((row) => this.#close(row));
  }

  /** Lets a file that was to go stay, and returns true, if another names it. */
  #spare({ path, baseline, baselineExists }: ReviewRow): boolean {
    const user = this.#planned.get(path) === null && this.#userOf(path);
    if (!user) return false;
    this.users.set(path, user);
    this.plan(path, baselineExists ? baseline : (readCurrent(this.#workspace, path) as string));
    return true;
  }

  /** Also undoes the move or the deletion of a file, and returns true, if a restored text names it as it was called. */
  #bringBack(row: ReviewRow): boolean {
    const origin = originOf(row);
    if (isNew(row) || this.#rows.includes(row) || this.#planned.get(origin)) return false;
    if (statOf(resolveInside(this.#workspace.root, origin))) return false;
    const isRestored = (file: string) => typeof this.#planned.get(file) === "string";
    const user = this.#userOf(origin, isRestored);
    if (!user) return false;
    const current = readCurrent(this.#workspace, row.path);
    this.add(row);
    // Nobody has asked for its edits to be undone.
    if (row.baselineExists && typeof current === "string" && current !== row.baseline) {
      this.plan(row.path, current);
      this.users.set(row.path, user);
    }
    return true;
  }

  #userOf(path: string, isUser: (file: string) => boolean = () => true): string | undefined {
    return this.#texts.entries().find((entry) => isUser(entry[0]) && isNamedIn(entry, path))?.[0];
  }

  #write(): void {
    // What goes is first: the folder that holds it may have the name of a text to restore.
    for (const [path, text] of this.#planned) if (text === null) this.#remove(path);
    this.#returnMedia();
    for (const [path, text] of this.#planned) {
      if (text === null || readCurrent(this.#workspace, path) === text) continue;
      const file = this.#file(path);
      // Something that isn't being undone may have taken the name.
      const returns =
        this.#rows.some((row) => row.movedFrom === path) && !this.#rows.some((row) => row.path === path);
      const mayReplace = !returns && !statOf(file)?.isDirectory();
      this.#workspace.writeText(mayReplace ? path : toRel(this.#workspace.root, freeName(file)), text);
    }
  }

  #returnMedia(): void {
    const waiting: [file: string, home: string][] = [];
    for (const { path, movedFrom } of this.#rows.filter(isMovedMedia)) {
      const [file, home] = [this.#file(path), this.#file(movedFrom!)];
      if (!isRegularFile(file) || isLink(file)) continue;
      const user = this.#userOf(path);
      if (user && !this.#userOf(movedFrom!)) {
        this.users.set(path, user);
        continue;
      }
      const free = freeName(home);
      fs.mkdirSync(dirname(home), { recursive: true });
      if (user) fs.copyFileSync(file, free, fs.constants.COPYFILE_FICLONE);
      else {
        fs.renameSync(file, free);
        this.#removeEmptied(file);
      }
      if (free !== home) waiting.push([free, home]);
    }
    // Two that had changed places: the name is free by now.
    for (const [file, home] of waiting) if (freeName(home) === home) fs.renameSync(file, home);
  }

  #remove(path: string): void {
    const file = this.#file(path);
    fs.rmSync(file, { force: true });
    this.#removeEmptied(file);
  }

  /** Removes the folders that held nothing but a file that has gone. */
  #removeEmptied(file: string): void {
    let folder = dirname(file);
    while (folder !== this.#workspace.root && fs.readdirSync(folder).length === 0) {
      fs.rmdirSync(folder);
      folder = dirname(folder);
    }
    this.#workspace.ensureLayout();
  }

  /** Vetted again, because undoing one file may change where the next one leads. */
  #file(path: string): string {
    const { root } = this.#workspace;
    return resolveInside(root, writablePath(root, path));
  }

  /** Returns the paths of a change that is undone. A text that stays under its new name is a new file from now on. */
  #close(row: ReviewRow): string[] {
    const { db } = this.#workspace;
    const stays = this.users.has(row.path);
    if (stays && !row.baselineExists) return [];
    closeReview(this.#workspace, row.path);
    if (stays) db.ensureReviewBaseline({ ...row, baseline: null });
    return row.movedFrom ? [row.path, row.movedFrom] : [row.path];
  }
}
