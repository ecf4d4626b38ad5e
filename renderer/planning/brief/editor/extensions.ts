import { Placeholder } from "@tiptap/extensions";
import { ReactNodeViewRenderer } from "@tiptap/react";
import { AssistantHighlights } from "../document/highlights.ts";
import { BriefDetailsNode, BriefImage, schemaExtensions } from "../document/schema.ts";
import { BriefDetailsView } from "./details-view.tsx";
import { ImageView } from "./image-view.tsx";
import { TitleAndDetails } from "./title-and-details.ts";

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
