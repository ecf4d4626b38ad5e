import fs from "node:fs";
import { writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { installWriteTracking, ownWrites } from "./own-writes.ts";

test("each write is told of once it is done", async () => {
  installWriteTracking();
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-own-"));
  const at = (name: string) => path.join(folder, name);
  const told: string[] = [];
  const unsubscribe = ownWrites.subscribe((file) => {
    if (file.startsWith(folder)) told.push(path.basename(file) + (fs.existsSync(file) ? "" : " is gone"));
  });
  fs.writeFileSync(at("a"), "text");
  await writeFile(pathToFileURL(at("b b")), "text");
  await fs.promises.copyFile(at("a"), at("c"));
  fs.renameSync(at("c"), at("d"));
  expect(() => fs.rmSync(at("e"))).toThrow();
  unsubscribe();
  expect(told).toEqual(["a", "b b", "c", "c is gone", "d"]);
  fs.rmSync(folder, { recursive: true });
});
