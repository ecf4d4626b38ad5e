import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import { sweepTemporary, temporaryFileIn, temporaryFolder } from "./temporary.ts";

/** By the names that the systems have for it. */
const useAsTemporary = (folder: string) =>
  ["TMPDIR", "TEMP", "TMP"].forEach((name) => vi.stubEnv(name, folder));

test("what a dead owner left is swept, and nothing of a living one, another user or another computer", async () => {
  using place = fs.mkdtempDisposableSync(join(tmpdir(), "sweep-"));
  const [temp, films] = ["temp", "films"].map((name) => join(place.path, name)) as [string, string];
  for (const folder of [temp, films]) fs.mkdirSync(folder);
  useAsTemporary(temp);
  const leaveBehind = () =>
    execFileSync(
      process.execPath,
      [
        "--input-type=module",
        "-e",
        `
      import fs from "node:fs";
      import { temporaryFileIn, temporaryFolder } from ${JSON.stringify(import.meta.resolve("./temporary.ts"))};
      fs.writeFileSync((await temporaryFileIn(${JSON.stringify(films)}, "export", ".mp4")).path, "half");
      process.stdout.write(temporaryFolder("page").path);`,
      ],
      { encoding: "utf8" },
    );

  await using living = temporaryFolder("render");
  const kept = [living.path, leaveBehind().replace(/page-\w+/, "page-00000000")];
  fs.mkdirSync(kept[1]!);
  if (process.getuid?.() === 0) fs.chownSync(kept[kept.push(leaveBehind()) - 1]!, 65534, 65534);
  await sweepTemporary();
  expect(fs.readdirSync(temp).sort()).toEqual(kept.map((path) => basename(path)).sort());
  expect(fs.readdirSync(films)).toEqual([]);

  // A restart of the computer has emptied its temporary folder: the next export finds the file by itself.
  leaveBehind();
  useAsTemporary(place.path);
  await using _next = await temporaryFileIn(films, "export", ".mp4");
  expect(fs.readdirSync(films)).toEqual([]);
  vi.unstubAllEnvs();
});
