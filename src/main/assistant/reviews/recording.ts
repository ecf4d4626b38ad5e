/**
 * Opens and closes the reviews of changed files. A review is a row with the file's text from before its first
 * unreviewed change, the baseline, and the name that it had then; the current text is always the file on disk.
 */
import type { PendingReview } from "../../../shared/assistant/reviews.ts";
import { existsInside, resolveInside, type ReviewRow, type Workspace } from "../../workspace/index.ts";
import { writablePath } from "../paths.ts";
import { NOT_TEXT, readUtf8 } from "../text-files.ts";
import { orNull } from "../texts.ts";

/** In place of a conversation's id, for an edit by another program. */
export const OUTSIDE_EDIT = "outside";

export const reviewOrigin = (conversationId: string | null): PendingReview["origin"] =>
  conversationId === OUTSIDE_EDIT ? "outside" : conversationId?.startsWith("agent:") ? "agent" : "assistant";

/** Opens a review of a file that is about to change. One that isn't text gets none: undoing would break it. */
export function recordBaseline(workspace: Workspace, path: string, conversationId: string): void {
  const { db } = workspace;
  const row = db.getReview(path);
  const baseline = readCurrent(workspace, path);
  // Nothing is left of a picture that was moved here and then deleted.
  if (row?.movedFrom && isUnchanged(workspace, row, baseline)) db.resolveReview(path);
  if (baseline !== NOT_TEXT) db.ensureReviewBaseline({ path, baseline, conversationId });
}

/** Lets the review of a file that is about to move to a free path follow it there. */
export function recordMove(workspace: Workspace, from: string, to: string, conversationId: string): void {
  const { db } = workspace;
  recordBaseline(workspace, from, conversationId);
  const isText = readCurrent(workspace, from) !== NOT_TEXT;
  const row = db.getReview(from);
  if (isText && row && isNew(row)) {
    // A new text has no earlier name: it may as well have been written there.
    db.resolveReview(from);
    recordBaseline(workspace, to, conversationId);
  } else {
    if (!isText) db.ensureReviewBaseline({ path: from, baseline: null, conversationId });
    db.moveReview(from, to);
  }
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

export const holdOn = (workspace: Workspace, path: string) =>
  holds.values().find((hold) => hold.root === workspace.root && hold.path === path);

/** What a running tool writes afterwards is reviewed against the file as it is now. */
export function closeReview(workspace: Workspace, path: string): void {
  workspace.db.resolveReview(path);
  const hold = holdOn(workspace, path);
  if (hold) recordBaseline(workspace, path, hold.conversationId);
}

/**
 * The reviews of files that may be written, all or one path's. The database may have come with the folder and name any
 * path, and undoing one file may change where the next one leads: so each is vetted when its turn comes.
 */
export function* openReviews({ root, db }: Workspace, path?: string): Generator<ReviewRow> {
  // Not the workspace's own folder, whose path is "".
  const mayWrite = (file: string) => Boolean(orNull(() => writablePath(root, file)));
  for (const row of path ? [db.getReview(path)] : db.listReviews()) {
    if (row && mayWrite(row.path) && mayWrite(originOf(row)) && isVideoThere(root, originOf(row))) yield row;
  }
}

/** False for a file of a video whose whole folder has gone: its reviews wait until somebody puts it back. */
export const isVideoThere = (root: string, path: string): boolean =>
  existsInside(root, /^videos\/[^/]+(?=\/)/.exec(path)?.[0] ?? "");

export type Current = ReturnType<typeof readUtf8>;

export const readCurrent = ({ root }: Workspace, path: string): Current =>
  readUtf8(resolveInside(root, path));

/** The name that the file had before the change. */
export const originOf = ({ path, movedFrom }: ReviewRow): string => movedFrom ?? path;

export const isNew = ({ baselineExists, movedFrom }: ReviewRow): boolean => !baselineExists && !movedFrom;

/** Whether a picture, sound or film was moved. Such a file is never edited. */
export const isMovedMedia = ({ baselineExists, movedFrom }: ReviewRow): boolean =>
  !baselineExists && movedFrom !== null;

/** Whether the file is as it was, and where it was. */
export function isUnchanged(workspace: Workspace, row: ReviewRow, current: Current): boolean {
  // A picture that has taken the name of a new text isn't that text: undoing mustn't delete it.
  if (isNew(row)) return typeof current !== "string";
  if (row.movedFrom && current !== null) return false;
  return isMovedMedia(row) || readCurrent(workspace, originOf(row)) === row.baseline;
}
