import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { runFfmpeg } from "../../render/ffmpeg/index.ts";

/** A folder with `assets/` of tiny media. Its name holds all that means something in a filter or a file pattern. */
export async function folderOfSources(sources: Record<string, string[]>): Promise<string> {
  const root = fs.mkdtempSync(
    path.join(os.tmpdir(), process.platform === "win32" ? "it's 5%d [a],b;" : "it's: 5%d [a],b;"),
  );
  fs.mkdirSync(path.join(root, "assets"));
  // One run makes them all: starting ffmpeg takes longer than its work.
  const args = Object.entries(sources).flatMap(([name, [graph, ...options]]) => [
    ...["-filter_complex", graph!.replaceAll(/\[(\w)\]/g, `[$1${name}]`)],
    ...[...graph!.matchAll(/\[(\w)\]/g)].flatMap(([, label]) => ["-map", `[${label}${name}]`]),
    ...options,
    name,
  ]);
  await runFfmpeg({ args, cwd: path.join(root, "assets") });
  return root;
}
