import { describe, expect, it } from "vitest";
import { briefSections } from "../../../shared/workspace/brief.ts";
import { parseBrief, serializeBrief, starterBriefBody } from "./text.ts";

describe("reading a brief", () => {
  const defaults = { targetLengthSeconds: 60, platform: "", audience: "", tone: "" };
  const cases: [string, string, object][] = [
    ["without details", "# Title \n\nBody\n", { title: "Title", body: "Body\n", details: defaults }],
    [
      "with Windows line breaks",
      "\uFEFF---\r\ntone: dry\r\n---\r\n# T\r\nB",
      { title: "T", details: { tone: "dry" } },
    ],
    ["with details that are no YAML", "---\n{\n---\n# T\nB", { title: "T", body: "B", details: defaults }],
    ["with empty details", "---\n\n---\n# T", { title: "T", details: { targetLengthSeconds: null } }],
    [
      "with values of other types",
      '---\ntargetLengthSeconds: "90.6"\nplatform: 90\naudience: [a, b]\ntone: null\n---\n',
      { details: { targetLengthSeconds: 91, platform: "90", audience: "a, b", tone: "" } },
    ],
    [
      "with a length below zero",
      "---\ntargetLengthSeconds: -5\n---\n",
      { details: { targetLengthSeconds: null } },
    ],
    ["without a title", "---\ntone: dry\n---\n\n## Summary\nS", { title: "", body: "## Summary\nS" }],
    ["whose title was deleted", "#\n\n## Summary\nS", { title: "", body: "## Summary\nS" }],
    ["of which only the title's mark is left", "# \n", { title: "", body: "" }],
  ];
  it.each(cases)("%s", (_, text, brief) => expect(parseBrief(text)).toMatchObject(brief));
});

it("reads back what it wrote, whatever the details hold", () => {
  const details = {
    targetLengthSeconds: null,
    platform: "---\n# no: title\n---",
    audience: " 'quoted' ",
    tone: `${"long ".repeat(40)}\n\nyes`,
  };
  const text = serializeBrief({ title: " A \n title ", details, body: "\nBody\n\n" });
  const brief = parseBrief(text);
  expect(brief).toEqual({ title: "A title", details, body: "Body\n" });
  expect(serializeBrief(brief)).toBe(text);
});

it("finds the parts of a body by their headings", () => {
  const sections = briefSections(`Above\n## SUMMARY\nold\n${starterBriefBody("  A film ")}`);
  expect([...sections.keys()]).toEqual([
    "summary",
    "objective",
    "audience",
    "key messages",
    "structure",
    "style guidelines",
  ]);
  expect(sections.get("summary")).toBe("A film");
  expect(sections.get("style guidelines")).toMatch(/^### Colour[^]*### Do and don't$/);
});
