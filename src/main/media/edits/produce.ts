import fs from "node:fs";
import path from "node:path";
import { temporaryFileIn } from "../../../platform/temporary.ts";
import { extOf } from "../../../shared/media/edit-formats.ts";
import { copyFile, metaFolder, resolveInside } from "../../workspace/index.ts";
import { OperationError } from "./operation-error.ts";
import { isTaken } from "./outputs.ts";

export const NOTHING_WRITTEN = "FFmpeg finished without writing a file.";

/**
 * Lets `write` make a file, or a folder of stills, in a work folder of its own, and moves the result to `rel` once
 * it is whole. Never replaces anything, and leaves nothing behind: when the name has been taken meanwhile, `rename`
 * gives another, and without it the run fails. Returns the result's absolute path.
 */
export async function produceNew(
  {
    root,
    rel,
    rename,
    isFolder = false,
  }: { root: string; rel: string; rename?: () => string; isFolder?: boolean },
  write: (output: string, workFile: string) => Promise<void>,
): Promise<string> {
  let target = resolveInside(root, rel);
  await using work = await temporaryFileIn(metaFolder(root, "cache/media-work"), "job");
  const output = path.join(work.path, isFolder ? "frames" : `output.${extOf(rel)}`);
  fs.mkdirSync(isFolder ? output : work.path, { recursive: true });
  await write(output, path.join(work.path, "pass"));

  if (isFolder && fs.readdirSync(output).length === 0) {
    throw new OperationError("No frames were written. Check the times are inside the clip.");
  }
  if (!isFolder && !fs.statSync(output, { throwIfNoEntry: false })?.size)
    throw new OperationError(NOTHING_WRITTEN);

  const moveFrom = (source: string) => {
    if (isTaken(target) && rename) target = resolveInside(root, rename());
    else if (isTaken(target))
      throw new OperationError(
        `${rel} appeared while FFmpeg was running; nothing was overwritten. Try again.`,
      );
    fs.renameSync(source, target);
  };
  fs.mkdirSync(path.dirname(target), { recursive: true });
  try {
    moveFrom(output);
  } catch (error) {
    if (error instanceof OperationError) throw error;
    // Most likely another disk. The copy, too, takes the name only when it is whole.
    await using copy = await temporaryFileIn(path.dirname(target), "edit");
    if (isFolder) fs.mkdirSync(copy.path);
    for (const name of isFolder ? fs.readdirSync(output) : [""])
      await copyFile(path.join(output, name), path.join(copy.path, name));
    moveFrom(copy.path);
  }
  return target;
}
