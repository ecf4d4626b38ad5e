import { mkdtempDisposable, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { runFfmpeg } from "../src/main/render/ffmpeg/index.ts";

/** Runs ffmpeg in a folder that holds the given files, and returns the file that its last argument names. */
export async function ffmpegOutput(
  args: string[],
  files: Record<string, Uint8Array> = {},
): Promise<Buffer<ArrayBuffer>> {
  await using folder = await mkdtempDisposable(path.join(tmpdir(), "local-service-"));
  for (const [name, bytes] of Object.entries(files)) await writeFile(path.join(folder.path, name), bytes);
  await runFfmpeg({ args, cwd: folder.path });
  return await readFile(path.join(folder.path, args.at(-1)!));
}
