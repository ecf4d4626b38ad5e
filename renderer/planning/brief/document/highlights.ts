/** Marks the blocks that a change which waits for review has added. */
import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { ReviewDiff } from "../../../../src/shared/assistant/reviews.ts";
import { BODY_INDEX } from "./schema.ts";
import { descendants, parseBlocks } from "./syntax.ts";

/** A transaction replaces the set of keys by carrying another under this name. */
export const HIGHLIGHTS = new PluginKey<ReadonlySet<string>>("assistantChanges");

/** A line of Markdown, or a block's text, as plain text that can be compared. */
const normaliseLine = (line: string): string =>
  line
    .replace(/!\[[^\]]*\]\((?:<[^>]*>)?[^)]*\)/g, "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^\s*(?:#{1,6}|[-*+>]|\d+\.)\s/, "")
    .replace(/[*_`~]/g, "")
    .trim();

export function highlightKeys(diff: ReviewDiff | null): Set<string> {
  const lines = diff?.hunks.flatMap(({ added }) => added) ?? [];
  const keys = lines.flatMap((line) => {
    const image =
      line.includes("![") && descendants(parseBlocks(line.trim())).find((tree) => tree.type === "image");
    return [image ? `img:${image.url}` : "", normaliseLine(line)];
  });
  return new Set(keys.filter(Boolean));
}

/** Nodes never change, so a keystroke costs only the edited block's key. */
const blockKeys = new WeakMap<Node, string>();

function keyOf(block: Node): string {
  const key =
    blockKeys.get(block) ??
    (block.type.name === "image" ? `img:${block.attrs.src}` : normaliseLine(block.textContent));
  blockKeys.set(block, key);
  return key;
}

export const AssistantHighlights = Extension.create({
  name: "assistantHighlights",
  addProseMirrorPlugins: () => [
    new Plugin<ReadonlySet<string>>({
      key: HIGHLIGHTS,
      state: { init: () => new Set(), apply: (transaction, keys) => transaction.getMeta(HIGHLIGHTS) ?? keys },
      props: {
        decorations(state) {
          const keys = HIGHLIGHTS.getState(state)!;
          if (keys.size === 0) return null;
          const marks: Decoration[] = [];
          state.doc.forEach((block, offset, index) => {
            if (index < BODY_INDEX || !keys.has(keyOf(block))) return;
            marks.push(Decoration.node(offset, offset + block.nodeSize, { class: "assistant-changed" }));
          });
          return DecorationSet.create(state.doc, marks);
        },
      },
    }),
  ],
});
