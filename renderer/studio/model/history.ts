import type { Track } from "../../../src/shared/schema/browser.ts";
import { tracksPropsEqual, tracksStructureEqual } from "../../../src/shared/timeline/index.ts";

/** Undo steps that are kept. */
const MAX_HISTORY = 50;
/** Edits of one run that follow each other faster than this are one undo step. Milliseconds. */
const COALESCE_MS = 500;

/**
 * The states of a timeline that undo and redo lead to. Tracks are never changed in place, so states share whatever
 * is the same in them.
 */
export interface EditHistory {
  /** Oldest first. */
  past: readonly Track[][];
  present: Track[];
  /** The state that redo brings back comes first. */
  future: readonly Track[][];
  /** Absent when nothing may join the last step: at the start, and after an undo or a redo. */
  lastCommitAt?: number;
}

export const resetHistory = (present: Track[]): EditHistory => ({ past: [], present, future: [] });

export const tracksEqual = (left: Track[], right: Track[]) =>
  left === right || (tracksStructureEqual({ left, right }) && tracksPropsEqual({ left, right }));

const remember = (past: readonly Track[][], tracks: Track[]) => [...past, tracks].slice(-MAX_HISTORY);

/** With `coalesce` the change joins the last step, of whatever kind, if that was just now. */
export function commitHistory({
  state,
  next,
  coalesce = false,
  now,
}: {
  state: EditHistory;
  next: Track[];
  coalesce?: boolean;
  now: number;
}): EditHistory {
  const { past, present, lastCommitAt } = state;
  if (tracksEqual(next, present)) return state;
  const joins = coalesce && lastCommitAt !== undefined && now - lastCommitAt < COALESCE_MS;
  return { past: joins ? past : remember(past, present), present: next, future: [], lastCommitAt: now };
}

/** Null when there is nothing to undo. */
export function undoHistory({ past, present, future }: EditHistory): EditHistory | null {
  const previous = past.at(-1);
  return previous ? { past: past.slice(0, -1), present: previous, future: [present, ...future] } : null;
}

/** Null when there is nothing to redo. */
export function redoHistory({ past, present, future: [next, ...future] }: EditHistory): EditHistory | null {
  return next ? { past: remember(past, present), present: next, future } : null;
}
