/**
 * Changes that wait to be kept or undone. A review is a row with the file's text from before its first
 * unreviewed change, the baseline; the current text is always the file on disk.
 */
import fs from "node:fs";
import { setImmediate as nextTask } from "node:timers/promises";
import type { PendingReview, ReviewDiff } from "../../../shared/assistant/reviews.ts";
import { resolveInside, type ReviewRow, type Workspace } from "../../workspace/index.ts";
import { NOT_TEXT, readUtf8 } from "../text-files.ts";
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
  for (const row of workspace.db.listReviews()) {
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
  const row = workspace.db.getReview(path);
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
  for (const row of rowsOf(workspace, path)) closeReview(workspace, row.path);
}

/** Restores one file, or all, and returns their paths. Stops at the first that can't be written. */
export function undoReview(workspace: Workspace, path?: string): string[] {
  const undone: string[] = [];
  try {
    for (const row of rowsOf(workspace, path)) {
      if (!isUnchanged(row, readCurrent(workspace, row.path))) {
        writeCurrent(workspace, row.path, row.baselineExists ? row.baseline : null);
      }
      closeReview(workspace, row.path);
      undone.push(row.path);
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
    const row = workspace.db.getReview(path);
    const current = row && readCurrent(workspace, path);
    const texts = row && current !== NOT_TEXT && textsOf(row, current);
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

type Baseline = Pick<ReviewRow, "baseline" | "baselineExists">;
type Current = ReturnType<typeof readUtf8>;

const rowsOf = (workspace: Workspace, path?: string): ReviewRow[] =>
  workspace.db.listReviews().filter((row) => !path || row.path === path);

const readCurrent = ({ root }: Workspace, path: string): Current => readUtf8(resolveInside(root, path));

function writeCurrent(workspace: Workspace, path: string, text: string | null): void {
  const rel = writablePath(workspace.root, path);
  if (text === null) fs.rmSync(resolveInside(workspace.root, rel), { force: true });
  else workspace.writeText(rel, text);
}

/** A picture that has taken the name of a new text isn't that text: undoing mustn't delete it. */
const isUnchanged = ({ baseline, baselineExists }: Baseline, current: Current): boolean =>
  baselineExists ? current === baseline : typeof current !== "string";

const textsOf = ({ baseline }: Baseline, current: Current): TextPair => ({
  baseline,
  current: typeof current === "string" ? current : "",
});

/** A file that has stopped being text can be restored only as a whole. */
async function statsOf(row: Baseline, current: Current): Promise<DiffStats> {
  if (current !== NOT_TEXT) return reviewStats(textsOf(row, current));
  return { added: 0, removed: row.baseline.split("\n").length, hunks: 1, large: true };
}

function requireOpen(workspace: Workspace): void {
  if (workspace.closed) throw new Error("This workspace was closed.");
}
