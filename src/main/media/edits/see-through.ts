import { ffmpegPath, run } from "../../render/ffmpeg/index.ts";
import { open } from "./commands/read.ts";
import type { ResolvedInput } from "./inputs.ts";

/**
 * Finds the first input that shows what is behind it. Formats that can be see-through often hold opaque pictures, as
 * most GIFs do, so the frames tell: ffmpeg writes a byte for the first that has a hole.
 */
export async function findSeeThrough(
  inputs: readonly ResolvedInput[],
  signal: AbortSignal,
): Promise<ResolvedInput | undefined> {
  const holes =
    "format=yuva420p,alphaextract,signalstats,metadata=select:key=lavfi.signalstats.YMIN:value=230:function=less";
  for (const input of inputs) {
    if (!input.info.hasVideo || !input.footage?.alpha) continue;
    const args = ["-v", "error", ...open(input), "-an", "-vf", `${holes},scale=1:1,format=gray`];
    const output = ["-frames:v", "1", "-f", "rawvideo", "-"];
    const { stdout } = await run(ffmpegPath(), ["-nostdin", ...args, ...output], { signal });
    if (stdout !== "") return input;
  }
  return undefined;
}
