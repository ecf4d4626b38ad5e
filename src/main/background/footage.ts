/** What a piece of footage is like, and what to warn of before it is processed. */
import fs from "node:fs";
import type { FootageReport } from "../../shared/media/background-jobs.ts";
import { untilCancelled } from "./cancellation.ts";
import { readFrame, sourceFile } from "./engine/frames.ts";
import type { Footage } from "./engine/job.ts";
import { measureDurationSeconds, probeVideo, type FootageInfo } from "./video-io/index.ts";

/** Probes footage once, and again when its file has changed. */
export class FootageInfos {
  readonly #known = new Map<string, { stamp: string; info: FootageInfo }>();

  async footageInfo(root: string, src: string, signal: AbortSignal): Promise<FootageInfo> {
    const file = sourceFile({ root, src });
    const { size, mtimeMs } = fs.statSync(file);
    const stamp = `${size}:${mtimeMs}`;
    const known = this.#known.get(file);
    if (known?.stamp === stamp) return known.info;
    let info = await untilCancelled(signal, probeVideo(file));
    if (info.duration === 0) {
      // A browser's recording doesn't say how long it is.
      const duration = (await measureDurationSeconds(file, signal)) ?? 0;
      info = { ...info, duration, frames: Math.max(1, Math.round(duration * info.fps)) };
    }
    this.#known.set(file, { stamp, info });
    return info;
  }
}

export async function describeFootage(footage: Footage): Promise<FootageReport> {
  const { width, height, fps, duration, hdr } = footage.info;
  const warnings = [
    (await cameraMoves(footage)) &&
      "The camera seems to move. A new background stays still, so it may look pasted on. Blur suits moving shots better.",
    hdr &&
      "This is HDR footage. It's converted to standard range when processed, so it may look a little flatter than the original.",
    duration > 20 * 60 &&
      "This is long footage, so processing will take a while. You can keep working; it carries on in the background.",
    width * height > 3840 * 2160 && "This footage is larger than 4K, so processing will be slow.",
  ];
  return { width, height, fps, duration, hdr, warnings: warnings.filter((warning) => warning !== false) };
}

const SAMPLE = { width: 64, height: 36 };

/** Compares the top and the sides of three small frames: the lower middle is where the person moves. */
async function cameraMoves(footage: Footage): Promise<boolean> {
  const frames = await Promise.all(
    [0.15, 0.5, 0.85].map((position) =>
      readFrame(footage, Math.floor(footage.info.frames * position), SAMPLE, "gray").catch(() => null),
    ),
  );
  const [first, ...later] = frames.filter((frame) => frame !== null);
  const { width, height } = SAMPLE;
  const compared = Array.from({ length: width * height }, (_, pixel) => pixel).filter((pixel) => {
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    return x <= 0.15 * width || x >= 0.85 * width || y <= 0.15 * height;
  });
  return later.some((frame) => {
    const change = compared.reduce((sum, pixel) => sum + Math.abs(frame[pixel]! - first![pixel]!), 0);
    return change / compared.length / 255 > 0.09;
  });
}
