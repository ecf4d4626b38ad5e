import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { hasLinks } from "../../../tests/system.ts";
import { isMetaName, isRefusedByWindows, resolveInside } from "./paths.ts";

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

test.each(["NUL", "con.txt", "Com1 .a", "lpt¹", "a.txt:x", "video.json::$DATA", "script.json.", "a ", "a?"])(
  "Windows refuses %j",
  (name) => {
    const path = `videos/${name}/a`;
    expect(() => resolveInside(root, path, { platform: "win32" })).toThrow(
      new Error(`Path has a name that Windows doesn't allow: ${path}`),
    );
    expect(() => resolveInside(root, path, { platform: "linux" })).not.toThrow();
  },
);

test("Windows takes names that look much like those", () => {
  const names = ["console.ts", "com10", "null", "aux-2", ".env", "a.b c", "~$a", "été"];
  expect(names.filter(isRefusedByWindows)).toEqual([]);
});

test.runIf(hasLinks)(
  "a name that looks like one of Windows' short ones is kept, also where it is a link's",
  () => {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-paths-"));
    const files = ["a~1.md", "b~1.md", "missing~1.md"].map((name) => path.join(folder, name));
    fs.writeFileSync(files[0]!, "");
    fs.symlinkSync(files[0]!, files[1]!);
    expect(files.map((file) => resolveInside(folder, path.basename(file)))).toEqual(files);
    fs.rmSync(folder, { recursive: true });
  },
);
