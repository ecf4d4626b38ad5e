import { createHash, randomUUID } from "node:crypto";
import { join } from "node:path";
import { backgroundRequestOf } from "../../../shared/background.ts";
import {
  videoClipCacheKey,
  type RenderVideoClip,
  type VideoFrameMap,
} from "../../../shared/stage-protocol.ts";
import { ensureComposite } from "../../background/index.ts";
import { registerRenderRoot, unregisterRenderRoot } from "../../protocols/index.ts";
import { extractFrameCount, extractFrames } from "./footage-stills.ts";
import { mediaFile } from "./media-file.ts";
import type { ExportWork } from "./work.ts";

/** Waits until footage with another background is composited, and answers the files by the footage's source. */
export async function composites(
  work: ExportWork,
  footage: readonly RenderVideoClip[],
): Promise<Map<string, string>> {
  const { workspace } = work.job;
  const owner = { root: workspace.root, workspaceId: workspace.manifest.id };
  const files = new Map<string, string>();
  const wanted = [...new Set(footage.map(({ src }) => src))].flatMap((src) => {
    const request = backgroundRequestOf(src);
    return request ? [{ source: src, ...request }] : [];
  });
  for (const [index, { source, src, effect }] of wanted.entries()) {
    const count = wanted.length > 1 ? ` ${index + 1} of ${wanted.length}` : "";
    const label = `Processing background${count}`;
    work.report(0, label);
    const file = await ensureComposite(owner, src, effect, ({ progress }) => {
      if (!work.signal.aborted) work.report(0, `${label} · ${Math.round(progress * 100)}%`);
    });
    if (file) files.set(source, file);
  }
  return files;
}

/** Cuts all footage into stills, which the render windows load while the export runs. */
export async function footageStills(
  work: ExportWork,
  {
    footage,
    fps,
    durationInFrames,
  }: { footage: readonly RenderVideoClip[]; fps: number; durationInFrames: number },
): Promise<VideoFrameMap> {
  const composited = await composites(work, footage);
  work.report(0, "Extracting footage");
  const token = randomUUID();
  work.keep(() => {
    registerRenderRoot(token, work.folder);
    return { [Symbol.dispose]: () => unregisterRenderRoot(token) };
  });
  const stills: VideoFrameMap = {};
  for (const [key, clips] of Map.groupBy(footage, (clip) => videoClipCacheKey({ ...clip, fps }))) {
    const { src, startFromSeconds, endAtSeconds, playbackRate } = clips[0]!;
    const input = composited.get(src) ?? mediaFile(work.job.workspace, src);
    if (!input) throw new Error(`Video source not found: ${src}`);
    const seconds = endAtSeconds - startFromSeconds;
    // Long footage can stand in a short video: what comes after the video's end is never seen.
    const seen = Math.max(...clips.map(({ startFromFrame }) => Math.ceil(durationInFrames - startFromFrame)));
    const wanted = Math.min(seen, extractFrameCount({ seconds, playbackRate, fps }));
    const name = createHash("sha1").update(key).digest("hex").slice(0, 16);
    const stretch = { input, outDir: join(work.folder, name), fps, startFromSeconds, playbackRate };
    const frameCount = await extractFrames({ ...stretch, frameCount: wanted }, work.signal);
    stills[key] = { basePath: `qx-render://${token}/${name}`, frameCount };
  }
  return stills;
}
