import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hasLinks, keptMode } from "../../../tests/system.ts";
import { ownWrites } from "./changes/own-writes.ts";
import { writeFile } from "./write-file.ts";

let root: string;
let file: string;

beforeEach(() => {
  root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-write-")));
  fs.mkdirSync(path.join(root, ".ostrel"));
  file = path.join(root, "video.json");
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(root, { recursive: true, force: true });
});

const leftBehind = () => fs.readdirSync(path.join(root, ".ostrel/tmp"));

test("a process that is killed while it saves leaves a whole file", async () => {
  const saver = `
    import { writeJson } from ${JSON.stringify(new URL("./write-file.ts", import.meta.url).href)};
    const clips = Array.from({ length: 5000 }, (_, id) => ({ id, title: "A clip of some length" }));
    for (let round = 0; ; round += 1) {
      writeJson(process.argv[1], { round, clips });
      if (round === 0) process.stdout.write("saved");
    }`;
  const killOnce = async (target: string) => {
    const child = spawn(process.execPath, ["--input-type=module", "-e", saver, target], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    await once(child.stdout, "data");
    await sleep(Math.random() * 15);
    child.kill("SIGKILL");
    await once(child, "close");
    expect(JSON.parse(fs.readFileSync(target, "utf8")).clips).toHaveLength(5000);
  };
  const lanes = ["a", "b", "c", "d"].map(async (lane) => {
    for (let round = 0; round < 25; round += 1) await killOnce(path.join(root, `${lane}.json`));
  });
  await Promise.all(lanes);
});

test("a full disk leaves the old file whole, and nothing else", () => {
  writeFile(file, "old");
  const write = fs.writeFileSync;
  vi.spyOn(fs, "writeFileSync").mockImplementation((target, _data, options) => {
    write(target, "ha", options);
    throw Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" });
  });
  expect(() => writeFile(file, "half of it")).toThrow("ENOSPC");
  expect(fs.readFileSync(file, "utf8")).toBe("old");
  expect(leftBehind()).toEqual([]);
});

test.runIf(hasLinks)("a link stays a link, the mode stays, and the link counts as written by the app", () => {
  const link = path.join(root, "link.json");
  fs.writeFileSync(file, "old");
  fs.chmodSync(file, 0o640);
  fs.symlinkSync(file, link);
  const written: string[] = [];
  const unsubscribe = ownWrites.subscribe((path) => void written.push(path));
  writeFile(link, "new");
  unsubscribe();
  expect(fs.readlinkSync(link)).toBe(file);
  expect(fs.readFileSync(file, "utf8")).toBe("new");
  expect(fs.statSync(file).mode & 0o777).toBe(keptMode(0o640));
  expect(written).toContain(link);
  expect(leftBehind()).toEqual([]);
});

test("where renaming is refused the file is written in place", () => {
  fs.writeFileSync(file, "old");
  vi.spyOn(fs, "renameSync").mockImplementation(() => {
    throw Object.assign(new Error("EXDEV: cross-device link not permitted"), { code: "EXDEV" });
  });
  writeFile(file, "new");
  expect(fs.readFileSync(file, "utf8")).toBe("new");
  expect(leftBehind()).toEqual([]);
});

test("a disk that refuses modes gets the new file whole, too", () => {
  fs.writeFileSync(file, "old");
  const open = fs.openSync(file, "r");
  vi.spyOn(fs, "chmodSync").mockImplementation(() => {
    throw Object.assign(new Error("EPERM: operation not permitted, chmod"), { code: "EPERM" });
  });
  writeFile(file, "new");
  expect(fs.readFileSync(open, "utf8")).toBe("old"); // Nothing was written over it.
  fs.closeSync(open);
  expect(fs.readFileSync(file, "utf8")).toBe("new");
});

test("a read-only file and a missing folder are refused as the system does", () => {
  fs.writeFileSync(file, "old", { mode: 0o444 });
  expect(() => writeFile(file, "new")).toThrow(`EACCES: permission denied, open '${file}'`);
  expect(fs.readFileSync(file, "utf8")).toBe("old");
  const nowhere = path.join(root, "missing/a.json");
  expect(() => writeFile(nowhere, "new")).toThrow(`ENOENT: no such file or directory, open '${nowhere}'`);
});
