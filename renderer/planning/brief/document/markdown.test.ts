import { createRequire } from "node:module";
import { getSchema } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Transform } from "@tiptap/pm/transform";
import MarkdownIt from "markdown-it";
import { expect, test } from "vitest";
import { exportMarkdown, importMarkdown } from "./markdown.ts";
import { schemaExtensions } from "./schema.ts";

const schema = getSchema(schemaExtensions());
const nodesOf = (text: string) => importMarkdown(text, schema).map(({ node }) => node);
const anew = (...nodes: Node[]) => exportMarkdown(nodes, []);
const paragraph = (text: string) => schema.node("paragraph", null, schema.text(text));

const { tests } = createRequire(import.meta.url)("commonmark-spec") as { tests: { markdown: string }[] };
const EXAMPLES = tests.map(({ markdown }) => markdown.replaceAll("→", "\t"));

/** Another reader's HTML, white space apart. */
const reader = new MarkdownIt({ html: true });
const meaning = (text: string) =>
  reader
    .render(text.replace(/\n*$/, "\n"))
    .split(/(<pre>[^]*?<\/pre>)/)
    .map((part, index) =>
      index % 2
        ? part
        : part
            .replace(/\s+/g, " ")
            .replace(/ ?(<\/?(p|li|ul|ol|blockquote|h\d|br)\b[^>]*>) ?/g, "$1")
            .trim(),
    )
    .join("");

test("the CommonMark examples come back as they were, and say the same when each block is written anew", () => {
  for (const text of EXAMPLES) {
    const imported = importMarkdown(text, schema);
    const nodes = imported.map(({ node }) => node);
    expect.soft(exportMarkdown(nodes, imported).trim(), text).toBe(text.trim());
    expect.soft(meaning(anew(...nodes)), text).toBe(meaning(text));
  }
});

test("whatever is typed is text", () => {
  const lines = new Set(
    EXAMPLES.flatMap((text) => text.split("\n").map((line) => line.replace(/\s+/g, " ").trim())),
  );
  for (const line of [...lines].filter(Boolean)) {
    expect.soft(nodesOf(anew(paragraph(line))).map(String), line).toEqual([String(paragraph(line))]);
  }
});

test.each(["bold", "italic", "strike", "underline"])(
  "%s over any stretch of a sentence comes back",
  (mark) => {
    const sentence = 'Say "hi" (a_b): 2*3.';
    const letters = (node: Node) =>
      node.children.flatMap(({ text = "", marks }) =>
        [...text].map((one) => (one === " " ? one : one + marks.join())),
      );
    for (let from = 0; from < sentence.length; from++) {
      for (let to = from + 1; to <= sentence.length; to++) {
        const { doc } = new Transform(schema.node("blockquote", null, paragraph(sentence))).addMark(
          from + 1,
          to + 1,
          schema.mark(mark),
        );
        const written = anew(doc.firstChild!);
        expect(written).not.toContain("&#x20;");
        expect(letters(nodesOf(written)[0]!), written).toEqual(letters(doc.firstChild!));
      }
    }
  },
);

test.each(["a/my shot (1).png", "a/b(1).png", "a/b).png", "a/100%.png", "a/b%20c.png", "a/é #1_&amp;.png"])(
  "the image path %s is never altered",
  (src) => {
    expect(nodesOf(anew(schema.node("image", { src })))[0]!.attrs.src).toBe(src);
  },
);

test.each([
  "| a |\n|---|\n| b |",
  "- [ ] task",
  "<script>alert(1)</script>",
  "#### Deep",
  "An ![image](a.png) in a line",
  "<u>open",
])("%j is a block of source", (text) => {
  expect(nodesOf(text).map((node) => [node.type.name, node.textContent])).toEqual([["source", text]]);
});

test.each<[string, string, (nodes: Node[]) => Node[], string]>([
  [
    "an edited block",
    "Title\n=====\n* a\n\n\nold\n\n| a |\n|---|",
    (nodes) => nodes.with(2, paragraph("new ")),
    "Title\n=====\n* a\n\nnew\n\n| a |\n|---|",
  ],
  [
    "two lists that meet",
    "__x__\n\n+ a\n\ntext\n\n+ b\n\n__y__",
    (nodes) => nodes.toSpliced(2, 1),
    "__x__\n\n- a\n\n* b\n\n__y__",
  ],
  ["code that comes first", "text\n\n    code", (nodes) => nodes.slice(1), "```\ncode\n```"],
  [
    "a fence that was never closed",
    "__x__\n\n~~~\ncode",
    (nodes) => [...nodes, paragraph("end")],
    "__x__\n\n```\ncode\n```\n\nend",
  ],
])("only %s is written anew", (_name, text, edit, expected) => {
  const imported = importMarkdown(text, schema);
  expect(exportMarkdown(edit(imported.map(({ node }) => node)), imported)).toBe(expected);
});
