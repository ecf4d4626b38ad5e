/** A changed file that waits for the user to keep or undo the change. */
export interface PendingReview {
  path: string;
  /** False for a file that the change created. */
  baselineExists: boolean;
  deleted: boolean;
  added: number;
  removed: number;
  hunkCount: number;
  /** Too many changes to show them line by line; the counts are then approximate. */
  large: boolean;
  createdAt: string;
  origin: "assistant" | "outside" | "agent";
}

export interface ReviewHunk {
  index: number;
  /** Line of the current text where it starts, from 1. */
  line: number;
  removed: string[];
  added: string[];
}

export interface ReviewDiff {
  path: string;
  /** Names the exact pair of baseline and current text. */
  version: string;
  large: boolean;
  added: number;
  removed: number;
  hunks: ReviewHunk[];
}

/** What files held before an undo, or ("keep") before somebody else than the user changed them. Its id brings it back. */
export interface UndoStep {
  id: string;
  kind: "undo" | "keep";
  paths: string[];
  createdAt: string;
  /** Whether the user has done nothing since that shows that it was meant. */
  isOffered: boolean;
}

/** The files whose changes are offered for review: what a video is made of, and the sources of components. */
const TRACKED: readonly RegExp[] = [
  /^videos\/[^/]+\/(video|script|storyboard)\.json$/,
  /^videos\/[^/]+\/brief\.md$/,
  /^components\/.+\.(tsx|ts|jsx|js)$/,
];

export const isTracked = (path: string) => TRACKED.some((pattern) => pattern.test(path));
