import { expect, test } from "vitest";
import { resolveProcedures, type ProcedureRatings } from "./choice.ts";
import { parseProcedure, PROCEDURES } from "./procedures.ts";

const FIELDS = "id: a\ntitle: A: b\nsummary: S\nuse_when: U\ndont_use_when: D";

test("a document is read with either line end", () => {
  const raw = `---\n${FIELDS}\n\nstages: brief, ,video\n---\n\nBody\n`.replaceAll("\n", "\r\n");
  expect(parseProcedure("x/a.md", raw)).toMatchObject({
    title: "A: b",
    stages: ["brief", "video"],
    body: "Body",
  });
});

test.each([
  [`---\n${FIELDS}\n---`, "needs a frontmatter block between --- lines."],
  [`---\n${FIELDS}\n: x\n---\nBody`, '": x" is not a key: value line.'],
  [`---\n${FIELDS}\nsummary:\n---\nBody`, 'is missing "summary".'],
  [`---\n${FIELDS}\nid: b\n---\nBody`, 'has id "b"; it must match the file name "a".'],
  [`---\n${FIELDS}\n---\n \n`, "has no body."],
])("%j is refused", (raw, message) => expect(() => parseProcedure("a.md", raw)).toThrow(message));

test("no two built-in procedures fit one prompt, and each begins with its tools", () => {
  for (const { body } of PROCEDURES)
    expect([body.length > 6000, body.startsWith("## Tools\n")]).toEqual([true, true]);
});

const procedures = Object.entries({ a: 7000, b: 7000, c: 10, d: 10 }).map(([id, length]) => ({
  ...PROCEDURES[0]!,
  id,
  body: "x".repeat(length),
}));

test.each([
  [{ explicit: "made-up", active: ["a"] }, "a", ""],
  [{ explicit: "b", active: ["a"] }, "b", "a"],
  [{ ratings: { b: "high", a: "high", c: "high" } }, "bc", "a"],
  [{ ratings: { c: "high" }, active: ["d", "a"] }, "cd", "a"],
  [{ ratings: { a: "none", b: "medium", x: "high" }, active: ["a", "c"] }, "c", "b"],
  [{ ratings: { a: "medium" }, active: ["a"] }, "a", ""],
])("%j injects %j and recommends %j", (input: any, inject, recommend) => {
  const classified = input.ratings && (new Map(Object.entries(input.ratings)) as ProcedureRatings);
  expect(resolveProcedures({ active: [], ...input, classified }, procedures)).toEqual({
    inject: [...inject],
    recommend: [...recommend],
  });
});
