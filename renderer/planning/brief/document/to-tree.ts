/** A node of the editor as a block's syntax tree. */
import type { Mark, Node } from "@tiptap/pm/model";
import type { BlockContent, ListItem, PhrasingContent } from "mdast";

/** Markdown has no empty paragraph. */
export const isBlank = (node: Node) =>
  (node.type.name === "paragraph" || node.type.name === "source") && !runsOf(node).some(isVisible);

export function treeFromNode(node: Node): BlockContent {
  const { attrs } = node;
  switch (node.type.name) {
    case "paragraph":
      return { type: "paragraph", children: phrasingOf(node) };
    case "heading":
      return { type: "heading", depth: attrs.level, children: phrasingOf(node) };
    case "image":
      return {
        type: "paragraph",
        children: [{ type: "image", url: attrs.src, alt: attrs.alt, title: attrs.title }],
      };
    case "blockquote":
      return { type: "blockquote", children: blocksOf(node) };
    case "bulletList":
    case "orderedList": {
      const { start, spread } = attrs;
      const children = node.children.map((item): ListItem => ({
        type: "listItem",
        spread,
        children: blocksOf(item),
      }));
      return { type: "list", ordered: node.type.name === "orderedList", start, spread, children };
    }
    case "codeBlock":
      return { type: "code", lang: attrs.language, value: node.textContent };
    case "horizontalRule":
      return { type: "thematicBreak" };
    default:
      return { type: "html", value: node.textContent }; // written as it is
  }
}

export const phrasingOf = (textblock: Node) => phrasing(runsOf(textblock));

const blocksOf = (node: Node) => node.children.filter((child) => !isBlank(child)).map(treeFromNode);

/** A stretch of a line with the same marks. Markdown has no mark that begins or ends with a blank or a break. */
interface Run {
  kind: "words" | "code" | "blank" | "break";
  text: string;
  marks: readonly Mark[];
}

const isVisible = ({ kind }: Run) => kind === "words" || kind === "code";

/** Without the blanks at the ends of lines, which Markdown would drop or need an entity for. */
function runsOf(block: Node): Run[] {
  const all = block.children.flatMap(({ text, marks }): Run[] => {
    if (text === undefined) return [{ kind: "break", text: "", marks }];
    const others = marks.filter(({ type }) => type.name !== "code");
    if (others.length < marks.length) return [{ kind: "code", text, marks: others }];
    const parts = text.split(/(\S(?:.*\S)?)/s).filter(Boolean);
    return parts.map((part) => ({ kind: part.trim() ? "words" : "blank", text: part, marks }));
  });
  const runs = all.slice(all.findIndex(isVisible), all.findLastIndex(isVisible) + 1);
  const beginsLine = (index: number) =>
    runs.slice(0, index).findLast(({ kind }) => kind !== "blank")?.kind === "break";
  return runs.filter(({ kind }, index) => kind !== "blank" || !beginsLine(index));
}

/** Of marks that begin together, the one that lasts longest goes outside. */
function phrasing(runs: Run[], open: readonly Mark[] = []): PhrasingContent[] {
  const trees: PhrasingContent[] = [];
  for (let at = 0; at < runs.length;) {
    const run = runs[at]!;
    const endOf = (mark: Mark) => {
      let end = at;
      while (end < runs.length && mark.isInSet(runs[end]!.marks)) end++;
      while (!isVisible(runs[end - 1]!)) end--;
      return end;
    };
    const beginning = isVisible(run) ? run.marks.filter((mark) => !mark.isInSet(open)) : [];
    const [mark] = beginning.sort((one, other) => endOf(other) - endOf(one));
    if (mark) {
      trees.push(marked(mark, phrasing(runs.slice(at, endOf(mark)), [...open, mark])));
      at = endOf(mark);
      continue;
    }
    const last = trees.at(-1);
    if (run.kind === "break") trees.push({ type: "break" });
    else if (run.kind === "code") trees.push({ type: "inlineCode", value: run.text });
    else if (last?.type === "text") last.value += run.text;
    else trees.push({ type: "text", value: run.text });
    at++;
  }
  return trees;
}

const TYPES = { bold: "strong", italic: "emphasis", strike: "delete", underline: "underline" } as const;

const marked = ({ type, attrs }: Mark, children: PhrasingContent[]): PhrasingContent =>
  type.name === "link"
    ? { type: "link", url: attrs.href ?? "", title: attrs.title, children }
    : { type: TYPES[type.name as keyof typeof TYPES], children };
