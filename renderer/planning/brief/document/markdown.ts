/**
 * A brief's body between Markdown and the editor's blocks. Whatever isn't edited is written back as it was read, so
 * a save changes no more of the file than the person did.
 */
import type { Node, Schema } from "@tiptap/pm/model";
import type { RootContent } from "mdast";
import { nodeFromTree, type Reading } from "./from-tree.ts";
import { descendants, parseBlocks, writeBlocks } from "./syntax.ts";
import { isBlank, treeFromNode } from "./to-tree.ts";

/** A top-level block as it was read. */
export interface ImportedBlock {
  node: Node;
  source: string;
  /** What stood between the block before and this one. */
  gap: string;
}

export function importMarkdown(text: string, schema: Schema): ImportedBlock[] {
  const trees = parseBlocks(text);
  // Of two definitions with one name the first counts.
  const found = descendants(trees).filter((tree) => tree.type === "definition");
  const reading = { schema, definitions: new Map(found.reverse().map((tree) => [tree.identifier, tree])) };
  let end = 0;
  return trees.map((tree) => {
    const start = Math.max(end, text.lastIndexOf("\n", tree.position!.start.offset) + 1);
    const gap = text.slice(end, start);
    end = tree.position!.end.offset!;
    const source = text.slice(start, end);
    const node =
      richNode(tree, source, reading) ?? schema.node("source", null, source ? schema.text(source) : []);
    return { node, source, gap };
  });
}

/** A block is rich text only if writing it anew would say the same. */
function richNode(tree: RootContent, source: string, reading: Reading): Node | undefined {
  try {
    const node = nodeFromTree(tree, reading);
    const written = write([node]);
    if (written === source || gist(parseBlocks(written), reading) === gist([tree], reading)) return node;
  } catch {
    // It stays source.
  }
  return undefined;
}

/** What trees say, without where they stood and how they were spelt. */
const gist = (trees: RootContent[], { definitions }: Reading) =>
  JSON.stringify(trees, (key, value) => {
    if (key === "position" || key === "spread") return undefined;
    if (key === "value") return value.replace(/\s+/g, " ");
    if (value?.type !== "linkReference") return value;
    const { title, url } = definitions.get(value.identifier)!;
    return { type: "link", title, url, children: value.children };
  });

const write = (nodes: Node[]) => writeBlocks(nodes.map(treeFromNode));

/** A block's Markdown when it is written anew. */
export const writeBlock = (node: Node) => write([node]);

/** Blocks that are written together. */
interface Piece {
  nodes: Node[];
  text: string;
  /** Among the imported blocks; -1 for what is written anew. */
  index: number;
}

export function exportMarkdown(nodes: readonly Node[], imported: readonly ImportedBlock[]): string {
  const pieces: Piece[] = [];
  for (const node of nodes.filter((block) => !isBlank(block))) {
    let piece = pieceFor(node, imported, pieces.at(-1));
    // New neighbours can run together, such as two lists once the paragraph between them is gone.
    for (let last; (last = pieces.at(-1)) && !wereNeighbours(last, piece); pieces.pop()) {
      const apart = writtenApart(last, piece);
      if (!apart) break;
      piece = apart;
    }
    pieces.push(piece);
  }
  const gapBefore = (at: number) =>
    at === 0 ? "" : wereNeighbours(pieces[at - 1]!, pieces[at]!) ? imported[pieces[at]!.index]!.gap : "\n\n";
  return pieces.map(({ text }, at) => gapBefore(at) + text).join("");
}

function pieceFor(node: Node, imported: readonly ImportedBlock[], before: Piece | undefined): Piece {
  const next = (before?.index ?? -1) + 1;
  const index = imported[next]?.node.eq(node) ? next : imported.findIndex((block) => block.node.eq(node));
  const source = imported[index]?.source;
  // The body is stored trimmed, so indented code can't move to its start.
  if (source === undefined || (!before && index > 0 && /^\s/.test(source))) {
    return { nodes: [node], text: write([node]), index: -1 };
  }
  return { nodes: [node], text: source, index };
}

const wereNeighbours = (one: Piece, other: Piece) => one.index >= 0 && other.index === one.index + 1;

/** Both pieces written anew, if they run together as they are and that helps. */
function writtenApart(one: Piece, other: Piece): Piece | undefined {
  const nodes = [...one.nodes, ...other.nodes];
  const blocks = parseBlocks(`${one.text}\n\n${other.text}`);
  const boundary = one.text.length + 2;
  const runTogether = blocks.some(
    ({ position }) => position!.start.offset! < boundary && position!.end.offset! > boundary,
  );
  if (!runTogether) return undefined;
  const text = write(nodes);
  return parseBlocks(text).length > blocks.length ? { nodes, text, index: -1 } : undefined;
}
