/** A block's syntax tree as a node of the editor. */
import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { Definition, PhrasingContent, RootContent } from "mdast";

export interface Reading {
  schema: Schema;
  /** What reference links point to, by identifier. */
  definitions: ReadonlyMap<string, Definition>;
}

const MARKS = { strong: "bold", emphasis: "italic", delete: "strike" } as const;

/** Throws for whatever the schema can't hold. */
export function nodeFromTree(tree: RootContent, reading: Reading): Node {
  const { schema } = reading;
  const make = (name: string, attrs?: object | null, content?: Node[]) =>
    schema.nodes[name]!.createChecked(attrs, content);
  const blocks = (children: RootContent[]) =>
    children.length > 0 ? children.map((child) => nodeFromTree(child, reading)) : [make("paragraph")];

  switch (tree.type) {
    case "paragraph": {
      const [only] = tree.children;
      return only?.type === "image" && tree.children.length === 1
        ? make("image", { src: only.url, alt: only.alt, title: only.title })
        : make("paragraph", null, inline(tree.children, [], reading));
    }
    case "heading":
      if (tree.depth > 3) break;
      return make("heading", { level: tree.depth }, inline(tree.children, [], reading));
    case "blockquote":
      return make("blockquote", null, blocks(tree.children));
    case "list": {
      const spread = !!tree.spread || tree.children.some((item) => item.spread);
      return make(
        tree.ordered ? "orderedList" : "bulletList",
        { start: tree.start, spread },
        blocks(tree.children),
      );
    }
    case "listItem":
      if (typeof tree.checked === "boolean") break;
      return make("listItem", null, blocks(tree.children));
    case "code":
      if (tree.meta) break;
      return make("codeBlock", { language: tree.lang }, tree.value ? [schema.text(tree.value)] : []);
    case "thematicBreak":
      return make("horizontalRule");
  }
  throw unsupported(tree);
}

function inline(trees: PhrasingContent[], outer: readonly Mark[], reading: Reading): Node[] {
  const { schema, definitions } = reading;
  let marks = outer;
  const text = (value: string, all = marks) =>
    value ? [schema.text(value.replace(/[ \t]*\n[ \t]*/g, " "), all)] : [];

  return trees.flatMap((tree) => {
    switch (tree.type) {
      case "text":
        return text(tree.value);
      case "inlineCode":
        return text(tree.value, schema.mark("code").addToSet(marks));
      case "break":
        return schema.node("hardBreak", null, undefined, marks);
      case "strong":
      case "emphasis":
      case "delete":
        return inline(tree.children, schema.mark(MARKS[tree.type]).addToSet(marks), reading);
      case "link":
      case "linkReference": {
        const { url, title } = tree.type === "link" ? tree : definitions.get(tree.identifier)!;
        return inline(tree.children, schema.mark("link", { href: url, title }).addToSet(marks), reading);
      }
      case "html":
        if (tree.value !== "<u>" && tree.value !== "</u>") break;
        marks = tree.value === "<u>" ? schema.mark("underline").addToSet(outer) : outer;
        return [];
    }
    throw unsupported(tree);
  });
}

const unsupported = ({ type }: RootContent) => new Error(`The brief's editor has no node for this ${type}.`);
