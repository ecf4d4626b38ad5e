import path from "node:path";
import { expect, test } from "vitest";
import { isMetaName, resolveInside } from "./paths.ts";

const root = path.resolve("/work space/demo");

test.each([
  ["", "."],
  ["/videos/a", "videos/a"],
  ["\\videos\\a", "videos/a"],
  ["videos/../assets/./b.png", "assets/b.png"],
  ["videos/.ostrel/a", "videos/.ostrel/a"],
])("%j lies at %j", (rel, expected) => {
  expect(resolveInside(root, rel)).toBe(path.resolve(root, expected));
});

test.each(["../x", "videos/../../x", "..notes/a.md", "..", "/../demo-2/x", "..\\x"])(
  "%j is outside",
  (rel) => {
    expect(() => resolveInside(root, rel)).toThrow(new Error(`Path is outside the workspace: ${rel}`));
  },
);

test.each([".ostrel", ".ostrel/workspace.json", "videos/../.ostrel/x", ".OSTREL/project.db", "./.Ostrel\\x"])(
  "%j belongs to the app",
  (rel) => {
    expect(() => resolveInside(root, rel)).toThrow(new Error(`Path is reserved for Ostrel metadata: ${rel}`));
    expect(resolveInside(root, rel, { allowMeta: true })).toMatch(/ostrel/i);
  },
);

test("Windows opens the metadata folder by further names", () => {
  for (const name of [".ostrel.", ".ostrel . ", ".Ostrel::$INDEX_ALLOCATION"]) {
    expect(isMetaName(name, "win32")).toBe(true);
    expect(isMetaName(name, "linux")).toBe(false);
  }
  expect(isMetaName(".ostrel-old", "win32")).toBe(false);
});
