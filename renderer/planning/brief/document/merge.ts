/** Brings together two versions of a brief that began as the same one. */
import type { Node, Schema } from "@tiptap/pm/model";
import { diffArrays } from "diff";
import type { Brief, BriefDetails } from "../../../../src/shared/workspace/brief.ts";
import type { Merge } from "../../../shell/workspace/index.ts";
import { exportMarkdown, importMarkdown, writeBlock } from "./markdown.ts";

/** How a list of blocks became another. */
interface BlockChanges {
  /** What took the place of each old block: nothing where it was deleted, undefined where it stayed. */
  replaced: (Node[] | undefined)[];
  /** What was put before each old block, and after the last. */
  inserted: Node[][];
}

/** Blocks that are the same Markdown are the same. */
export function blockChanges(before: readonly Node[], after: readonly Node[]): BlockChanges {
  const changes: BlockChanges = {
    replaced: before.map(() => undefined),
    inserted: [...before, undefined].map(() => []),
  };
  let [old, fresh] = [0, 0];
  for (const [oldMatch, freshMatch] of matches(before, after)) {
    for (; old < oldMatch; old++) changes.replaced[old] = after.slice(fresh, Math.min(++fresh, freshMatch));
    changes.inserted[old] = after.slice(fresh, freshMatch);
    [old, fresh] = [oldMatch + 1, freshMatch + 1];
  }
  return changes;
}

/** The indexes of the same blocks in both lists, and at last the two lengths. */
function matches(before: readonly Node[], after: readonly Node[]): [old: number, fresh: number][] {
  let [old, fresh] = [0, 0];
  const found = diffArrays(before.map(writeBlock), after.map(writeBlock)).flatMap(
    ({ added, removed, count }) => {
      if (!added && !removed)
        return Array.from({ length: count }, () => [old++, fresh++] as [number, number]);
      if (removed) old += count;
      else fresh += count;
      return [];
    },
  );
  return [...found, [before.length, after.length]];
}

/** Merges by title, by each of the details, and by top-level blocks. */
export const mergeBriefs =
  (schema: Schema): Merge<Brief> =>
  ({ base, mine, theirs }, winner) => {
    const pick = <Value>(before: Value, own: Value, other: Value) =>
      other === before || (winner === "mine" && own !== before) ? own : other;
    const names = Object.keys(theirs.details) as (keyof BriefDetails)[];

    const blocksOf = ({ body }: Brief) => importMarkdown(body, schema).map(({ node }) => node);
    const imported = importMarkdown(theirs.body, schema);
    const before = blocksOf(base);
    const own = blockChanges(before, blocksOf(mine));
    const other = blockChanges(
      before,
      imported.map(({ node }) => node),
    );
    const blocks = other.inserted.flatMap((inserted, at) => [
      ...own.inserted[at]!.filter((block) => !inserted.some((same) => same.eq(block))),
      ...inserted,
      ...(pick(undefined, own.replaced[at], other.replaced[at]) ?? before.slice(at, at + 1)),
    ]);
    return {
      title: pick(base.title, mine.title, theirs.title),
      details: Object.assign(
        {},
        ...names.map((name) => ({
          [name]: pick(base.details[name], mine.details[name], theirs.details[name]),
        })),
      ),
      body: exportMarkdown(blocks, imported),
    };
  };
