/** Line diffs between a file's baseline and its current text. Pure, so that it runs on any thread. */
import { diffArrays } from "diff";
import type { ReviewHunk } from "../../../shared/assistant/reviews.ts";

/** Beyond this many inserted plus removed lines a file is reviewed only as a whole. */
const MAX_EDIT_LENGTH = 2000;

export interface DiffStats {
  added: number;
  removed: number;
  hunks: number;
  large: boolean;
}

export interface TextPair {
  baseline: string;
  current: string;
}

export type DiffJob = TextPair &
  ({ type: "stats" } | { type: "hunks" } | { type: "apply"; index: number; action: "keep" | "undo" });

export interface DiffResults {
  stats: DiffStats;
  /** Null for a large diff. */
  hunks: ReviewHunk[] | null;
  /** The new baseline after "keep", the new current text after "undo". */
  apply: string;
}

export function runDiffJob(job: DiffJob): DiffResults[DiffJob["type"]] {
  const [before, after] = [job.baseline.split("\n"), job.current.split("\n")];
  const { hunks, removed, added } = diffLines(before, after);
  switch (job.type) {
    case "stats":
      return { added, removed, hunks: hunks?.length ?? 1, large: !hunks };
    case "hunks":
      return hunks?.map(published) ?? null;
    case "apply": {
      const hunk = hunks?.find((_, index) => index === job.index);
      if (!hunk) return job.action === "keep" ? job.baseline : job.current;
      return job.action === "keep"
        ? before.toSpliced(hunk.oldIndex, hunk.removed.length, ...hunk.added).join("\n")
        : after.toSpliced(hunk.newIndex, hunk.added.length, ...hunk.removed).join("\n");
    }
    default:
      throw new Error("Unknown diff job.");
  }
}

/** A stretch of changes between equal lines, with where it starts in each text, counted from 0. */
interface Hunk {
  oldIndex: number;
  newIndex: number;
  removed: string[];
  added: string[];
}

const published = ({ newIndex, removed, added }: Hunk, index: number): ReviewHunk => ({
  index,
  line: newIndex + 1,
  removed,
  added,
});

/** A large diff has no hunks, and counts all lines between the equal ends. */
function diffLines(before: string[], after: string[]): { hunks?: Hunk[]; removed: number; added: number } {
  const shorter = Math.min(before.length, after.length);
  let [start, end] = [0, 0];
  while (start < shorter && before[start] === after[start]) start++;
  while (start + end < shorter && before.at(-1 - end) === after.at(-1 - end)) end++;
  const middle = (lines: string[]) => lines.slice(start, lines.length - end);

  const runs = diffArrays(middle(before), middle(after), { maxEditLength: MAX_EDIT_LENGTH });
  if (!runs) return { removed: before.length - start - end, added: after.length - start - end };

  const hunks: Hunk[] = [];
  let open: Hunk | undefined;
  let [oldIndex, newIndex] = [start, start];
  for (const { added, removed, value } of runs) {
    if (added || removed) {
      if (!open) hunks.push((open = { oldIndex, newIndex, removed: [], added: [] }));
      open[added ? "added" : "removed"].push(...value);
    } else open = undefined;
    if (!added) oldIndex += value.length;
    if (!removed) newIndex += value.length;
  }
  const count = (side: "added" | "removed") => hunks.reduce((sum, hunk) => sum + hunk[side].length, 0);
  return { hunks, removed: count("removed"), added: count("added") };
}
