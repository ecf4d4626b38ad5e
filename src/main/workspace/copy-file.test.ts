import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { copyFile, copyFileSync } from "./copy-file.ts";

let folder: string;
beforeEach(() => (folder = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-copy-"))));
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

test.each(["EPERM", "ENOTTY"])(
  "a disk that refuses the mode with %s still gets the whole content",
  async (code) => {
    const refused = Object.assign(new Error(`${code}: copyfile`), { code });
    vi.spyOn(fs, "copyFileSync").mockImplementation(() => {
      throw refused;
    });
    vi.spyOn(fs.promises, "copyFile").mockRejectedValue(refused);
    const at = (name: string) => path.join(folder, name);
    const content = Buffer.alloc(2_500_000, "footage ");
    fs.writeFileSync(at("a.mp4"), content);
    await copyFile(at("a.mp4"), at("b.mp4"));
    copyFileSync(at("a.mp4"), at("c.mp4"));
    for (const copy of ["b.mp4", "c.mp4"]) expect(fs.readFileSync(at(copy)).equals(content)).toBe(true);
  },
);
