import fs from "node:fs";
import path from "node:path";
import { realPath, temporaryFor, type Workspace } from "../../workspace/index.ts";
import { writablePath } from "./files.ts";

/**
 * Files that belong together: they are written under temporary names and take their own all at once. Disposing
 * removes whatever is still temporary, so a job that fails or is cancelled changes nothing.
 */
export class StagedFiles implements Disposable {
  readonly #workspace: Workspace;
  readonly #files: { target: string; staged: string; replaced: string }[] = [];

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  /** Returns the absolute path at which to write the new content of a workspace file. */
  stage(file: string): string {
    const target = writablePath(this.#workspace, file);
    const sameDisk = path.join(nearestFolder(target), "file");
    const staged = temporaryFor(sameDisk, path.extname(target));
    this.#files.push({ target, staged, replaced: temporaryFor(sameDisk) });
    return staged;
  }

  /** Gives the files their names and runs `record`, which saves what refers to them. On failure the old files return. */
  publish(record?: () => void): void {
    const renames: [from: string, to: string][] = [];
    const rename = (from: string, to: string) => {
      fs.renameSync(from, to);
      renames.push([from, to]);
    };
    try {
      for (const { target, staged, replaced } of this.#files) {
        fs.mkdirSync(path.dirname(target), { recursive: true });
        if (fs.lstatSync(target, { throwIfNoEntry: false })?.isFile()) rename(target, replaced);
        rename(staged, target);
      }
      record?.();
    } catch (error) {
      for (const [from, to] of renames.reverse()) fs.renameSync(to, from);
      throw error;
    }
  }

  [Symbol.dispose](): void {
    for (const { staged, replaced } of this.#files) {
      fs.rmSync(staged, { force: true });
      fs.rmSync(replaced, { force: true });
    }
  }
}

/** The real path of the closest folder above a file that exists already. */
function nearestFolder(file: string): string {
  const folder = path.dirname(file);
  return folder === file || fs.existsSync(folder) ? realPath(folder) : nearestFolder(folder);
}
