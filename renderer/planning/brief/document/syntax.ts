/** Markdown text to syntax trees and back: CommonMark, with tables, task lists, footnotes and strike-through. */
import type { Parent, PhrasingContent, RootContent } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown, gfmToMarkdown } from "mdast-util-gfm";
import { toMarkdown, type Handle, type Options } from "mdast-util-to-markdown";
import { gfm } from "micromark-extension-gfm";

/** Written as `<u>`. Parsing gives its two tags as HTML nodes. */
interface Underline extends Parent {
  type: "underline";
  children: PhrasingContent[];
}

declare module "mdast" {
  interface PhrasingContentMap {
    underline: Underline;
  }
  interface RootContentMap {
    underline: Underline;
  }
}

// Bare addresses stay text: as links they would change at every save. Their extension is the first in both lists.
const READING = {
  extensions: [gfm(), { disable: { null: ["protocolAutolink", "wwwAutolink", "emailAutolink"] } }],
  mdastExtensions: gfmFromMarkdown().slice(1),
};

const underline: Handle = (node: Underline, _parent, state, info) =>
  `<u>${state.containerPhrasing(node, { ...info, before: ">", after: "<" })}</u>`;

const WRITING: Options = {
  bullet: "-",
  rule: "-",
  extensions: gfmToMarkdown().extensions!.slice(1),
  handlers: { underline: Object.assign(underline, { peek: () => "<" }) },
};

export const parseBlocks = (text: string): RootContent[] => fromMarkdown(text, READING).children;

export const writeBlocks = (children: RootContent[]): string =>
  toMarkdown({ type: "root", children }, WRITING).replace(/\n$/, "");

/** All nodes of a tree, in the order of the text. */
export const descendants = (nodes: readonly RootContent[]): RootContent[] =>
  nodes.flatMap((node) => [node, ...("children" in node ? descendants(node.children) : [])]);
