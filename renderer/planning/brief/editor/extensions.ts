import { Extension } from "@tiptap/core";
import { Placeholder } from "@tiptap/extensions";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { Plugin, Selection, type EditorState, type Transaction } from "@tiptap/pm/state";
import { AttrStep } from "@tiptap/pm/transform";
import { ReactNodeViewRenderer } from "@tiptap/react";
import { storedAddress } from "../document/addresses.ts";
import { AssistantHighlights } from "../document/highlights.ts";
import { BODY_INDEX, BriefDetailsNode, BriefImage, schemaExtensions } from "../document/schema.ts";
import { BriefDetailsView } from "./details-view.tsx";
import { ImageView } from "./image-view.tsx";
import { LOADED } from "./follow-record.ts";

const isInTitle = ({ selection }: EditorState) => selection.$from.parent.type.name === "briefTitle";

const mayChangeDetails = (transaction: Transaction) =>
  transaction.getMeta(LOADED) ||
  isHistoryTransaction(transaction) ||
  transaction.steps.some((step) => step instanceof AttrStep);

/** Keeps editing in the text away from the structure at the document's top. */
const TitleAndDetails = Extension.create({
  name: "titleAndDetails",
  priority: 1000,

  addKeyboardShortcuts: () => ({
    Enter: ({ editor: { state, view } }) => {
      if (!isInTitle(state)) return false;
      const body = state.doc.resolve(state.doc.resolve(0).posAtIndex(BODY_INDEX));
      view.dispatch(state.tr.setSelection(Selection.near(body)).scrollIntoView());
      return true;
    },
  }),

  addProseMirrorPlugins: () => [
    new Plugin({
      // Deleting across the details makes the schema put in new ones, with default values.
      appendTransaction(transactions, before, after) {
        const details = before.doc.child(1);
        if (details.eq(after.doc.child(1)) || transactions.some(mayChangeDetails)) return null;
        return after.tr.setNodeMarkup(after.doc.child(0).nodeSize, null, details.attrs);
      },
      props: {
        transformPastedText: (text) => text.replace(/(?:qx-media|http):\/\/[^\s<>]+/g, storedAddress),
        handlePaste(view, _event, { content }) {
          const { state } = view;
          if (!isInTitle(state) || !state.selection.$from.sameParent(state.selection.$to)) return false;
          view.dispatch(
            state.tr.insertText(content.textBetween(0, content.size, " ", " ").replaceAll("\n", " ")),
          );
          return true;
        },
      },
    }),
  ],
});

const PLACEHOLDERS: Record<string, string> = { briefTitle: "Video title", heading: "Heading" };

export const briefExtensions = [
  ...schemaExtensions(
    BriefDetailsNode.extend({
      addNodeView: () => ReactNodeViewRenderer(BriefDetailsView, { stopEvent: () => true }),
    }),
    BriefImage.extend({ addNodeView: () => ReactNodeViewRenderer(ImageView) }),
  ),
  TitleAndDetails,
  Placeholder.configure({
    showOnlyCurrent: false,
    placeholder: ({ node }) =>
      PLACEHOLDERS[node.type.name] ??
      "Describe the video: goal, audience, key messages, structure, and style…",
  }),
  AssistantHighlights,
];
