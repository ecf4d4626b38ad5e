import type { Editor, EditorEvents } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { Selection, TextSelection, type EditorState, type Transaction } from "@tiptap/pm/state";
import type { Brief } from "../../../../src/shared/workspace/brief.ts";
import type { SyncedRecord } from "../../../shell/workspace/index.ts";
import { buildDoc, readDoc } from "../document/brief-document.ts";
import { importMarkdown, type ImportedBlock } from "../document/markdown.ts";
import { blockChanges, mergeBriefs } from "../document/merge.ts";
import { BODY_INDEX } from "../document/schema.ts";
import { isBlank } from "../document/to-tree.ts";

/** Marks a transaction that brings the file's content: it is no edit. */
export const LOADED = "briefLoaded";

/**
 * Keeps an editor and a record in step until the returned function is called. Edits go to the record; any value of
 * the record that didn't come from here is loaded.
 */
export function followRecord(editor: Editor, record: SyncedRecord<Brief>, scroller: HTMLElement): () => void {
  const merge = mergeBriefs(editor.schema);
  let shown: Brief | undefined;
  let imported: ImportedBlock[] = [];

  const load = () => {
    const { value, overruled } = record.state;
    if (!value || value === shown || editor.isDestroyed) return;
    const { scrollTop } = scroller;
    if (overruled) editor.view.dispatch(loading(overruled).setMeta("addToHistory", false));
    // What the file has overruled here comes back with one step of undo.
    const transaction = loading(value);
    editor.view.dispatch(overruled ? closeHistory(transaction) : transaction.setMeta("addToHistory", false));
    if (scrollTop > 0) requestAnimationFrame(() => (scroller.scrollTop = scrollTop));
  };
  const loading = (brief: Brief) => {
    shown = brief;
    imported = importMarkdown(brief.body, editor.schema);
    return replacing(editor.state, buildDoc(brief, imported, editor.schema)).setMeta(LOADED, true);
  };
  const save = ({ transaction }: EditorEvents["update"]) => {
    if (!transaction.docChanged || transaction.getMeta(LOADED)) return;
    shown = readDoc(editor.state.doc, imported);
    record.replace(shown, merge);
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
function replacing({ doc, selection, tr }: EditorState, next: Node): Transaction {
  // A line that was typed here reads back without its empty neighbours and outer blanks, but is still the same.
  const bodyOf = ({ children }: Node) => children.slice(BODY_INDEX).filter((block) => !isBlank(block));
  const { replaced, inserted } = blockChanges(bodyOf(doc), bodyOf(next));
  const places: { from: number; to: number }[] = [];
  doc.forEach((block, from, index) => {
    if (index >= BODY_INDEX && !isBlank(block)) places.push({ from, to: from + block.nodeSize });
  });
  const start = doc.resolve(0).posAtIndex(BODY_INDEX);

  // From the end to the start, so that each position is still the old document's.
  for (let at = places.length; at >= 0; at--) {
    const [place, blocks] = [places[at], replaced[at]];
    if (place && blocks) tr.replaceWith(place.from, place.to, blocks);
    if (inserted[at]!.length > 0) tr.insert(places[at - 1]?.to ?? start, inserted[at]!);
  }
  const [title, details] = next.children as [Node, Node];
  const detailsAt = doc.child(0).nodeSize;
  if (!doc.child(1).eq(details)) tr.setNodeMarkup(detailsAt, null, details.attrs);
  if (!doc.child(0).eq(title)) tr.replaceWith(0, detailsAt, title);

  if (selection instanceof TextSelection && tr.mapping.mapResult(selection.head).deletedAcross) {
    // Its block was replaced. It stays at its place in there, or at the end.
    const placeOf = (position: number) => {
      const place = doc.resolve(position);
      const [start, end] = [place.before(1), place.after(1)];
      const [from, to] = [tr.mapping.map(start), tr.mapping.map(end, -1)];
      if (from === to) return tr.doc.resolve(from);
      const last = Selection.near(tr.doc.resolve(to), -1).head;
      const isAtEnd = position + place.depth === end;
      return tr.doc.resolve(isAtEnd ? last : Math.min(from + position - start, last));
    };
    tr.setSelection(TextSelection.between(placeOf(selection.anchor), placeOf(selection.head)));
  }
  return tr;
}
