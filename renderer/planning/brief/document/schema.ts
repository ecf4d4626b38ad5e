/** What a brief's document can hold: its title, its details, then the blocks of its body. */
import { Extension, InputRule, Node, type AnyExtension } from "@tiptap/core";
import { Image } from "@tiptap/extension-image";
import { StarterKit } from "@tiptap/starter-kit";
import { Fragment } from "@tiptap/pm/model";
import { DEFAULT_DETAILS } from "../../../../src/shared/workspace/brief.ts";
import { storedAddress } from "./addresses.ts";
import { isGrid, tableMarkdown } from "./html-table.ts";

/** Top-level blocks before this one are the title and the details. */
export const BODY_INDEX = 2;

const BriefDocument = Node.create({ name: "doc", topNode: true, content: "briefTitle briefDetails block+" });

/** Shown as the first-level heading that it is stored as, but no format applies to it. */
const BriefTitle = Node.create({
  name: "briefTitle",
  content: "text*",
  marks: "",
  isolating: true,
  parseHTML: () => [{ tag: "h1[data-brief-title]", priority: 60 }],
  renderHTML: () => ["h1", { "data-brief-title": "" }, 0],
});

/** There typed signs stay signs: "The **best** trip". */
const outsideTitle = (rule: InputRule) =>
  new InputRule({
    ...rule,
    handler: (typed) =>
      typed.state.doc.resolve(typed.range.from).parent.type.name === "briefTitle"
        ? null
        : rule.handler(typed),
  });

export const BriefDetailsNode = Node.create({
  name: "briefDetails",
  atom: true,
  selectable: false,
  addAttributes: () =>
    Object.fromEntries(Object.entries(DEFAULT_DETAILS).map(([name, value]) => [name, { default: value }])),
  parseHTML: () => [{ tag: "div[data-brief-details]" }],
  renderHTML: ({ HTMLAttributes }) => ["div", { ...HTMLAttributes, "data-brief-details": "" }],
});

/** Markdown that no other node can hold, shown and edited as it is written. */
const SourceBlock = Node.create({
  name: "source",
  group: "block",
  content: "text*",
  marks: "",
  code: true,
  defining: true,
  parseHTML: () => [
    { tag: "pre[data-source]", preserveWhitespace: "full", priority: 60 },
    {
      tag: "table",
      getAttrs: (table) => isGrid(table as HTMLTableElement) && null,
      getContent: (table, schema) =>
        Fragment.from(schema.text(tableMarkdown(table as HTMLTableElement, schema))),
    },
  ],
  renderHTML: () => ["pre", { "data-source": "", spellcheck: "false" }, ["code", 0]],
});

/** Its `src` is what the file says: a workspace path, or an address on the web. */
export const BriefImage = Image.extend({
  addAttributes() {
    const src = {
      default: null,
      // The browser would ask for whatever is in `src`, also when the editor draws it for a moment without its view.
      renderHTML: ({ src }: Record<string, string>) => ({ "data-path": src }),
      parseHTML: (image: HTMLElement) => image.dataset.path ?? storedAddress(image.getAttribute("src")!),
    };
    return { ...this.parent?.(), src };
  },
  parseHTML() {
    return [{ tag: "img[data-path]" }, ...this.parent!()!];
  },
  addInputRules() {
    return this.parent!().map(outsideTitle);
  },
});

/** Whether a list has blank lines between its items. */
const ListSpacing = Extension.create({
  name: "listSpacing",
  addGlobalAttributes: () => [
    { types: ["bulletList", "orderedList"], attributes: { spread: { default: false, rendered: false } } },
  ],
});

const StandardSet = StarterKit.extend({
  addExtensions() {
    return this.parent!().map((part) => {
      // As it comes, the code mark excludes all others, and a link couldn't hold code.
      const inLinks = part.name === "code" ? part.extend({ excludes: "" }) : part;
      return inLinks.extend({
        addInputRules() {
          return (this.parent?.() ?? []).map(outsideTitle);
        },
      });
    });
  },
}).configure({
  document: false,
  heading: { levels: [1, 2, 3] },
  // A typed file name such as "notes.md" would become a link.
  link: { openOnClick: false, autolink: false },
  trailingNode: { node: "paragraph" },
  bulletList: { HTMLAttributes: { dir: "auto" } },
  orderedList: { HTMLAttributes: { dir: "auto" } },
  blockquote: { HTMLAttributes: { dir: "auto" } },
  dropcursor: { color: "var(--accent)", width: 2 },
});

/** The editor passes in the two nodes with their views. */
export const schemaExtensions = (
  details: AnyExtension = BriefDetailsNode,
  image: AnyExtension = BriefImage,
) => [BriefDocument, BriefTitle, details, StandardSet, image, SourceBlock, ListSpacing];
