import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { hasLinks } from "../../../tests/system.ts";
import { resolveBackground, type ResolvedBackground } from "../../shared/background.ts";
import { cacheRoot, compositeKey, matteKey, pruneCache, removeAbandoned, touch } from "./cache.ts";

let root: string;
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-cache-"));
  for (const name of ["me.mp4", "a.png", "b.png"]) fs.writeFileSync(path.join(root, name), name);
});
afterEach(() => fs.rmSync(root, { recursive: true }));

const PICTURE = { mode: "replace", image: "a.png" } as const;

test.each<[Partial<ResolvedBackground>, Partial<ResolvedBackground>, string]>([
  [{}, { depth: 90, matchLight: 0, plate: "a.png", stability: 50.4 }, "nothing"],
  [PICTURE, { blur: 90 }, "nothing"],
  [{}, { blur: 90 }, "the composite"],
  [{}, { feather: 2 }, "the composite"],
  [PICTURE, { image: "b.png" }, "the composite"],
  [PICTURE, { depth: 90 }, "the composite"],
  [{}, { stability: 50.5 }, "the mattes"],
  [{ model: "bgmv2", plate: "a.png" }, { plate: "b.png" }, "the mattes"],
])("from %j, %j makes %s anew", (before, change, made) => {
  const from = { ...resolveBackground({ mode: "blur" })!, ...before };
  const changes = (key: typeof matteKey) =>
    key(root, "me.mp4", from) !== key(root, "me.mp4", { ...from, ...change });
  expect([changes(matteKey), changes(compositeKey)]).toEqual([made === "the mattes", made !== "nothing"]);
});

/** A file that takes no room on the disk. */
function put(name: string, gibibytes: number, minutesAgo: number): string {
  const file = path.join(cacheRoot(root), name);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, "");
  fs.truncateSync(file, gibibytes * 1024 ** 3);
  const time = new Date(Date.now() - minutesAgo * 60_000);
  fs.utimesSync(file, time, time);
  return file;
}

const left = () =>
  fs
    .globSync("**/*.*", { cwd: cacheRoot(root) })
    .map((file) => file.replaceAll(path.sep, "/"))
    .sort();

test("pruning keeps what was used last and fits, and what it is told to keep", () => {
  pruneCache(root);
  touch(put("composites/used.mp4", 20, 90));
  put("composites/x.mp4.123.tmp.mp4", 30, 0);
  put("mattes/recent/seg-000000.mkv", 5, 80);
  put("mattes/recent/seg-000001.mkv", 5, 1);
  put("previews/crosses.mp4", 15, 2);
  const kept = put("composites/kept.mp4", 1, 3);
  put("mattes/small/seg-000000.mkv", 0, 4);
  pruneCache(root, new Set([kept]));
  expect(left()).toEqual([
    ...["composites/kept.mp4", "composites/used.mp4", "composites/x.mp4.123.tmp.mp4"],
    ...["mattes/recent/seg-000000.mkv", "mattes/recent/seg-000001.mkv"],
  ]);
});

test("only old temporary files are swept", () => {
  const folder = path.dirname(put("mattes/key/seg-000000.mkv", 0, 60));
  put("mattes/key/old.1.tmp.mkv", 0, 3);
  put("mattes/key/young.1.tmp.mkv", 0, 1);
  removeAbandoned(folder);
  expect(left()).toEqual(["mattes/key/seg-000000.mkv", "mattes/key/young.1.tmp.mkv"]);
});

test.runIf(hasLinks)("nothing is removed through a link", () => {
  const own = put("../../../films/holiday.mp4", 50, 0);
  put("previews/large.mp4", 50, 0);
  put("mattes/key/seg-000000.mkv", 0, 60);
  fs.symlinkSync(path.dirname(own), path.join(cacheRoot(root), "composites"));
  fs.symlinkSync(path.dirname(own), path.join(cacheRoot(root), "mattes/linked"));
  pruneCache(root);
  expect([fs.existsSync(own), left()]).toEqual([true, []]);
});
