/**
 * Changes that wait to be kept or undone. A review is a row with the file's text from before its first
 * unreviewed change, the baseline; the current text is always the file on disk.
 */
import fs from "node:fs";
import { dirname } from "node:path";
import { setImmediate as nextTask } from "node:timers/promises";
import type { PendingReview, ReviewDiff } from "../../../shared/assistant/reviews.ts";
import {
  freeName,
  isLink,
  isRegularFile,
  resolveInside,
  temporaryFor,
  toRel,
  type ReviewRow,
  type Workspace,
} from "../../workspace/index.ts";
import { NOT_TEXT, readUtf8, statOf } from "../text-files.ts";
import { orNull } from "../texts.ts";
import { retitleVideos, writablePath } from "../paths.ts";
import { applyHunk, reviewHunks, reviewStats, reviewVersion } from "./diff-jobs.ts";
import type { DiffStats, TextPair } from "./diff.ts";

/** In place of a conversation's id, for an edit by another program. */
export const OUTSIDE_EDIT = "outside";

const reviewOrigin = (conversationId: string | null): PendingReview["origin"] =>
  conversationId === OUTSIDE_EDIT ? "outside" : conversationId?.startsWith("agent:") ? "agent" : "assistant";

// ── Recording ───────────────────────────────────────────────────────────────────────────────────────────

/** Opens a review of a file that is about to change. One that isn't text gets none: undoing would break it. */
export function recordBaseline(workspace: Workspace, path: string, conversationId: string): void {
  if (workspace.db.getReview(path)) return;
  const baseline = readCurrent(workspace, path);
  if (baseline !== NOT_TEXT) workspace.db.ensureReviewBaseline({ path, baseline, conversationId });
}

/** Opens the reviews of a file that is about to move to a free path. The one there knows the file's old name. */
export function recordMove(workspace: Workspace, from: string, to: string, conversationId: string): void {
  const { db } = workspace;
  for (const path of [from, to]) recordBaseline(workspace, path, conversationId);
  const before = db.getReview(from);
  const isNewText = before?.baselineExists === false && readCurrent(workspace, from) !== NOT_TEXT;
  const home = before?.movedFrom ?? (isNewText ? null : from);
  db.setReviewOrigin(from, null);
  db.setReviewOrigin(to, home === to ? null : home);
}

/** The files that running tools are going to write. By folder: a tool may outlast the closing of its workspace. */
const holds = new Set<{ root: string; path: string; conversationId: string }>();

/**
 * Keeps a file's review open although nothing has changed yet: generating takes minutes before it writes. What the
 * user saves meanwhile becomes the baseline, so that undoing brings it back.
 */
export function holdReview(workspace: Workspace, path: string, conversationId: string): Disposable {
  const hold = { root: workspace.root, path, conversationId };
  holds.add(hold);
  const unsubscribe = workspace.userSaves.subscribe((saved) => {
    if (saved === path) recordBaseline(workspace, path, conversationId);
  });
  return {
    [Symbol.dispose]() {
      unsubscribe();
      holds.delete(hold);
    },
  };
}

const holdOn = (workspace: Workspace, path: string) =>
  holds.values().find((hold) => hold.root === workspace.root && hold.path === path);

/** What a running tool writes afterwards is reviewed against the file as it is now. */
function closeReview(workspace: Workspace, path: string): void {
  workspace.db.resolveReview(path);
  const hold = holdOn(workspace, path);
  if (hold) recordBaseline(workspace, path, hold.conversationId);
}

// ── Reading ─────────────────────────────────────────────────────────────────────────────────────────────

type Listing = Promise<PendingReview[]>;
const listings = new WeakMap<Workspace, { running: Listing; queued?: Listing }>();

/** Oldest first. Requests that come while a listing runs share the one that follows it. */
export function listReviews(workspace: Workspace): Listing {
  const slot = listings.get(workspace);
  if (slot) {
    const again = () => listReviews(workspace);
    return (slot.queued ??= slot.running.then(again, again));
  }
  const running = computeListing(workspace).finally(() => listings.delete(workspace));
  listings.set(workspace, { running });
  return running;
}

async function computeListing(workspace: Workspace): Listing {
  requireOpen(workspace);
  const reviews: PendingReview[] = [];
  const unchanged: string[] = [];
  for (const row of [...openReviews(workspace)]) {
    await nextTask();
    const current = readCurrent(workspace, row.path);
    if (isUnchanged(row, current)) {
      unchanged.push(row.path);
      continue;
    }
    const { hunks, ...counts } = await statsOf(row, current);
    reviews.push({
      path: row.path,
      baselineExists: row.baselineExists,
      deleted: current === null,
      ...counts,
      hunkCount: hunks,
      createdAt: row.createdAt,
      origin: reviewOrigin(row.conversationId),
    });
  }
  requireOpen(workspace);
  for (const path of unchanged.filter((path) => !holdOn(workspace, path))) {
    // A tool may have written the file while the others were compared.
    const row = workspace.db.getReview(path);
    if (row && isUnchanged(row, readCurrent(workspace, path))) workspace.db.resolveReview(path);
  }
  return reviews;
}

/** Null when the file has no review. */
export async function reviewDiff(workspace: Workspace, path: string): Promise<ReviewDiff | null> {
  const [row] = openReviews(workspace, path);
  if (!row) return null;
  const current = readCurrent(workspace, path);
  const texts = textsOf(row, current);
  const [{ added, removed }, hunks] = await Promise.all([
    statsOf(row, current),
    current === NOT_TEXT ? null : reviewHunks(texts),
  ]);
  requireOpen(workspace);
  return { path, version: reviewVersion(texts), large: !hunks, added, removed, hunks: hunks ?? [] };
}

// ── Keeping and undoing ─────────────────────────────────────────────────────────────────────────────────

/** Accepts one file's change, or all. No file is touched. */
export function keepReview(workspace: Workspace, path?: string): void {
  for (const row of openReviews(workspace, path)) closeReview(workspace, row.path);
}

/** Restores one file, or all, and returns their paths. Stops at the first that can't be written. */
export function undoReview(workspace: Workspace, path?: string): string[] {
  const undone: string[] = [];
  using _moved = moveBack(workspace, path);
  try {
    // New files go first: the folder that holds one may have the name of a text to restore.
    for (const isRestored of [false, true]) {
      for (const row of openReviews(workspace, path)) {
        if (row.baselineExists !== isRestored) continue;
        if (!isUnchanged(row, readCurrent(workspace, row.path))) {
          writeCurrent(workspace, row.path, isRestored ? row.baseline : null);
        }
        closeReview(workspace, row.path);
        undone.push(row.path);
      }
    }
    return undone;
  } finally {
    retitleVideos(workspace, undone);
  }
}

/** Keeping a hunk moves the baseline towards the file, undoing one moves the file towards the baseline. */
export async function resolveHunk(
  workspace: Workspace,
  path: string,
  index: number,
  action: "keep" | "undo",
  version: string,
): Promise<{ stale: boolean }> {
  const textsOnShow = () => {
    const [row] = openReviews(workspace, path);
    const current = row ? readCurrent(workspace, path) : NOT_TEXT;
    const texts = row && current !== NOT_TEXT ? textsOf(row, current) : null;
    return texts && reviewVersion(texts) === version ? texts : null;
  };
  const texts = textsOnShow();
  if (!texts) return { stale: true };
  const isKept = action === "keep";
  const next = await applyHunk(texts, index, isKept ? "keep" : "undo");
  requireOpen(workspace);
  if (!textsOnShow()) return { stale: true };

  const [from, towards] = isKept ? [texts.baseline, texts.current] : [texts.current, texts.baseline];
  if (next === from) return { stale: false }; // There is no such hunk.
  if (isKept) workspace.db.setReviewBaseline(path, next);
  else writeCurrent(workspace, path, next);
  if (next === towards) closeReview(workspace, path);
  if (!isKept) retitleVideos(workspace, [path]);
  return { stale: false };
}

// ── The two texts ───────────────────────────────────────────────────────────────────────────────────────

type Baseline = Pick<ReviewRow, "baseline" | "baselineExists" | "movedFrom">;
type Current = ReturnType<typeof readUtf8>;

/**
 * The reviews of files that may be written, all or one path's. The database may have come with the folder and name any
 * path, and undoing one file may change where the next one leads: so each is vetted when its turn comes.
 */
function* openReviews({ root, db }: Workspace, path?: string): Generator<ReviewRow> {
  // Not the workspace's own folder, whose path is "".
  const mayWrite = (file: string) => Boolean(orNull(() => writablePath(root, file)));
  for (const row of path ? [db.getReview(path)] : db.listReviews()) {
    if (row && mayWrite(row.path) && mayWrite(row.movedFrom ?? row.path)) yield row;
  }
}

const readCurrent = ({ root }: Workspace, path: string): Current => readUtf8(resolveInside(root, path));

function writeCurrent(workspace: Workspace, path: string, text: string | null): void {
  const file = resolveInside(workspace.root, path);
  if (text !== null) {
    // A folder with files that no review knows may have taken the name.
    const free = statOf(file)?.isDirectory() ? freeName(file) : file;
    return workspace.writeText(toRel(workspace.root, free), text);
  }
  fs.rmSync(file, { force: true });
  removeEmptied(workspace, file);
}

/** Removes the folders that held nothing but a file that has gone. */
function removeEmptied(workspace: Workspace, file: string): void {
  let folder = dirname(file);
  while (folder !== workspace.root && fs.readdirSync(folder).length === 0) {
    fs.rmdirSync(folder);
    folder = dirname(folder);
  }
  workspace.ensureLayout();
}

/**
 * Gives moved files their old names, except for texts that their old name's review restores. A file whose old name is
 * taken waits until disposal, since undoing may free it; if it doesn't, the name is counted on.
 */
function moveBack(workspace: Workspace, path?: string): Disposable {
  const { root, db } = workspace;
  using waiting = new DisposableStack();
  const isThere = (file: string) => isRegularFile(file) && !isLink(file);
  // Listed before any of them moves: one may return to where another, deleted since, had been moved.
  const reviews = [...openReviews(workspace, path)].filter((row) => isThere(resolveInside(root, row.path)));
  for (const { path: moved, movedFrom } of reviews) {
    if (!movedFrom) continue;
    const file = resolveInside(root, moved);
    const home = resolveInside(root, movedFrom);
    const isFree = freeName(home) === home;
    const isRestored = !isFree || db.getReview(movedFrom)?.baselineExists;
    if (isRestored && readCurrent(workspace, moved) !== NOT_TEXT) continue;

    fs.mkdirSync(dirname(home), { recursive: true });
    const next = isFree ? home : temporaryFor(home);
    fs.renameSync(file, next);
    db.setReviewOrigin(moved, null);
    removeEmptied(workspace, file);
    if (!isFree) waiting.defer(() => fs.renameSync(next, freeName(home)));
  }
  return waiting.move();
}

/** A picture that has taken the name of a new text isn't that text: undoing mustn't delete it. */
const isUnchanged = ({ baseline, baselineExists, movedFrom }: Baseline, current: Current): boolean =>
  baselineExists ? current === baseline : typeof current !== "string" && !(movedFrom && current);

const textsOf = ({ baseline }: Baseline, current: Current): TextPair => ({
  baseline,
  current: typeof current === "string" ? current : "",
});

/** A file that has stopped being text can be restored only as a whole. */
async function statsOf(row: Baseline, current: Current): Promise<DiffStats> {
  if (current !== NOT_TEXT) return reviewStats(textsOf(row, current));
  const removed = row.baselineExists ? row.baseline.split("\n").length : 0;
  return { added: 0, removed, hunks: 1, large: true };
}

function requireOpen(workspace: Workspace): void {
  if (workspace.closed) throw new Error("This workspace was closed.");
}
