import type { Editor, EditorEvents } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { TextSelection, type EditorState, type Transaction } from "@tiptap/pm/state";
import type { Brief } from "../../../../src/shared/workspace/brief.ts";
import type { SyncedRecord } from "../../../shell/workspace/index.ts";
import { buildDoc, readDoc } from "../document/brief-document.ts";
import { importMarkdown, saySame, type ImportedBlock } from "../document/markdown.ts";
import { BODY_INDEX } from "../document/schema.ts";
import { isBlank } from "../document/to-tree.ts";

/** Marks a transaction that brings the file's content: it is no edit. */
export const LOADED = "briefLoaded";

/**
 * Keeps an editor and a record in step until the returned function is called. Edits go to the record; any value of
 * the record that didn't come from here is loaded.
 */
export function followRecord(editor: Editor, record: SyncedRecord<Brief>, scroller: HTMLElement): () => void {
  let shown: Brief | undefined;
  let imported: ImportedBlock[] = [];

  const load = () => {
    const brief = record.state.value;
    if (!brief || brief === shown || editor.isDestroyed) return;
    shown = brief;
    imported = importMarkdown(brief.body, editor.schema);
    const { scrollTop } = scroller;
    editor.view.dispatch(loading(editor.state, buildDoc(brief, imported, editor.schema)));
    if (scrollTop > 0) requestAnimationFrame(() => (scroller.scrollTop = scrollTop));
  };
  const save = ({ transaction }: EditorEvents["update"]) => {
    if (!transaction.docChanged || transaction.getMeta(LOADED)) return;
    shown = readDoc(editor.state.doc, imported);
    record.replace(shown);
  };

  load();
  const unsubscribe = record.subscribe(load);
  editor.on("update", save);
  return () => {
    unsubscribe();
    editor.off("update", save);
  };
}

/** Replaces only the blocks that differ: the cursor, a focused field and the undo steps elsewhere stay good. */
function loading(state: EditorState, next: Node): Transaction {
  const { doc, selection, tr } = state;
  const [before, after] = [doc.children, next.children];
  // A line that was typed here reads back without its empty neighbours and outer blanks, but is still the same.
  const bodyOf = (blocks: readonly Node[]) =>
    blocks.flatMap((node, index) => (index < BODY_INDEX || isBlank(node) ? [] : { node, index }));
  const [old, fresh] = [bodyOf(before), bodyOf(after)];
  const isSame = (place: number) => saySame(old.at(place)!.node, fresh.at(place)!.node);
  const shorter = Math.min(old.length, fresh.length);
  let [leading, trailing] = [0, 0];
  while (leading < shorter && isSame(leading)) leading++;
  while (leading + trailing < shorter && isSame(-trailing - 1)) trailing++;
  const differing = (body: typeof old, all: readonly Node[]) =>
    [
      leading > 0 ? body[leading - 1]!.index + 1 : BODY_INDEX,
      body[body.length - trailing]?.index ?? all.length,
    ] as const;

  // From the end to the start, so that each position is still the old document's.
  const at = (index: number) => doc.resolve(0).posAtIndex(index);
  if (leading < Math.max(old.length, fresh.length)) {
    const [from, to] = differing(old, before);
    tr.replaceWith(at(from), at(to), after.slice(...differing(fresh, after)));
  }
  if (!before[1]!.eq(after[1]!)) tr.setNodeMarkup(at(1), null, after[1]!.attrs);
  if (!before[0]!.eq(after[0]!)) tr.replaceWith(0, at(1), after[0]!);

  // A selection whose block was replaced stays at its position.
  if (tr.mapping.mapResult(selection.head).deletedAcross) {
    const place = (position: number) => tr.doc.resolve(Math.min(position, tr.doc.content.size));
    tr.setSelection(TextSelection.between(place(selection.anchor), place(selection.head)));
  }
  return tr.setMeta(LOADED, true).setMeta("addToHistory", false);
}
