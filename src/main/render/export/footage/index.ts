import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import { backgroundRequestOf } from "../../../../shared/background.ts";
import { errorText } from "../../../../shared/base/errors.ts";
import type { SurveyedFootage } from "../../../../shared/render/media.ts";
import { ensureComposite } from "../../../background/index.ts";
import { serveStills } from "../../../protocols/index.ts";
import { namedPath } from "../../../workspace/index.ts";
import { FootageCutter } from "./cutter.ts";
import type { SourceFiles } from "../sources.ts";
import type { ExportWork } from "../work.ts";

export type { FootageCutter };

/** Waits until footage with another background is composited, and returns the files by the footage's source. */
export async function composites(
  work: ExportWork,
  footage: readonly SurveyedFootage[],
): Promise<Map<string, string>> {
  const { workspace } = work.job;
  const owner = { root: workspace.root, workspaceId: workspace.manifest.id };
  const files = new Map<string, string>();
  const wanted = [...new Set(footage.map(({ src }) => src))].flatMap((src) => {
    const request = backgroundRequestOf(src);
    return request ? [{ source: src, ...request, src: namedPath(workspace.root, request.src) }] : [];
  });
  for (const [index, { source, src, effect }] of wanted.entries()) {
    const count = wanted.length > 1 ? ` ${index + 1} of ${wanted.length}` : "";
    const label = `Processing background${count}`;
    work.report(0, label);
    const onStatus = ({ progress }: { progress: number }) => {
      if (!work.signal.aborted) work.report(0, `${label} · ${Math.round(progress * 100)}%`);
    };
    try {
      files.set(source, await ensureComposite(owner, src, effect, onStatus, work.signal));
    } catch (cause) {
      const reason = errorText(cause, workspace.root);
      throw new Error(
        `The background of ${basename(src)} failed. Set it to Original, or try again. ${reason}`,
        { cause },
      );
    }
  }
  return files;
}

/** Begins to cut the footage into stills, which the render windows load while the export runs. */
export async function cutFootage(
  work: ExportWork,
  footage: readonly SurveyedFootage[],
  sources: SourceFiles,
  fps: number,
): Promise<FootageCutter> {
  const composited = await composites(work, footage);
  if (footage.length > 0) work.report(0, "Extracting footage");
  const files = footage.map((clip) => ({
    ...clip,
    input: composited.get(clip.src) ?? sources.get(clip.src)!,
  }));
  const token = randomUUID();
  const cutter = await work.open(
    async () => new FootageCutter(files, { fps, address: `qx-render://${token}` }),
  );
  work.keep(() => serveStills(token, (path) => cutter.find(path)));
  return cutter;
}
