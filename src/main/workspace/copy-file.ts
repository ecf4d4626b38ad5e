/**
 * Copies as `fs` makes them: where the disk can, both files share their content at no cost. But `fs` also gives the copy
 * the mode of the first, and takes it away again when the disk refuses that, as Windows' can in WSL. Then the content is
 * copied alone. Of a copy that fails, nothing stays.
 */
import fs from "node:fs";

const PIECE_BYTES = 1 << 20;

export async function copyFile(source: string, destination: string): Promise<void> {
  try {
    await fs.promises.copyFile(source, destination, fs.constants.COPYFILE_FICLONE);
  } catch (error) {
    if (!isRefused(error)) throw error;
    const content = fs.createReadStream(source, { highWaterMark: PIECE_BYTES });
    await fs.promises.writeFile(destination, content).catch((failure: unknown) => {
      fs.rmSync(destination, { force: true });
      throw failure;
    });
  }
}

/** For files whose place may not change meanwhile. Makes a new file: one that is there is an error. */
export function copyFileSync(source: string, destination: string): void {
  try {
    fs.copyFileSync(source, destination, fs.constants.COPYFILE_FICLONE | fs.constants.COPYFILE_EXCL);
  } catch (error) {
    if (!isRefused(error)) throw error;
    fs.writeFileSync(destination, "", { flag: "wx" });
    const from = fs.openSync(source, "r");
    try {
      const piece = Buffer.allocUnsafe(PIECE_BYTES);
      for (let size; (size = fs.readSync(from, piece)) > 0;)
        fs.appendFileSync(destination, piece.subarray(0, size));
    } catch (failure) {
      fs.rmSync(destination, { force: true });
      throw failure;
    } finally {
      fs.closeSync(from);
    }
  }
}

/** Network folders that a file manager has connected know of no modes, and say so in odd ways. */
const isRefused = (error: unknown): boolean =>
  ["EPERM", "ENOTSUP", "ENOTTY"].includes((error as NodeJS.ErrnoException).code ?? "");
