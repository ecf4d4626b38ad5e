import fs from "node:fs";
import { writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { installWriteTracking, note, wroteRecently } from "./own-writes.ts";

test("writes are noted in every form, and for three seconds", async () => {
  installWriteTracking();
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-own-"));
  const at = (name: string) => path.join(folder, name);
  fs.writeFileSync(at("a"), "text");
  await writeFile(at("b"), "text");
  await fs.promises.copyFile(at("a"), at("c"));
  await new Promise((done) => fs.rename(at("c"), at("d"), done));
  expect(["a", "b", "c", "d"].map((name) => wroteRecently(at(name)))).toEqual([true, true, true, true]);
  expect(fs.readdirSync(folder)).toEqual(["a", "b", "d"]);

  note(pathToFileURL(at("e e")));
  expect(wroteRecently(at("e e"), Date.now() + 2900)).toBe(true);
  expect(wroteRecently(at("e e"), Date.now() + 3001)).toBe(false);
  expect(wroteRecently(at("e e"), Date.now() - 60_000)).toBe(false);
  expect(wroteRecently(at("f"))).toBe(false);
  fs.rmSync(folder, { recursive: true });
});
