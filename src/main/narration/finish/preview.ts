import { normaliseCleanup } from "../../../shared/narration/cleanup.ts";
import type { CleanupPreview } from "../../../shared/narration/session.ts";
import { requireSection } from "../../../shared/workspace/script.ts";
import { resolveInside, type Workspace } from "../../workspace/index.ts";
import { narrationPaths } from "../session/files.ts";
import { CancellableJobs } from "../session/jobs.ts";
import { StagedFiles } from "../session/staged-files.ts";
import { levelSection, measureSection, sourceFor } from "./master.ts";

export const previews = new CancellableJobs();

/** Masters one section into its preview file. The video's next preview cancels this one. */
export async function previewCleanup(
  workspace: Workspace,
  slug: string,
  sectionId: string,
  chosen: unknown,
): Promise<CleanupPreview> {
  const settings = normaliseCleanup(chosen);
  const original = requireSource(workspace, slug, sectionId);
  const cleaned = narrationPaths(slug).section(sectionId).preview;
  return previews.run(workspace, slug, async (signal) => {
    using files = new StagedFiles(workspace);
    const input = resolveInside(workspace.root, original);
    const level = await measureSection(input, settings, signal);
    await levelSection({ input, output: files.stage(cleaned) }, level, settings, signal);
    requireSource(workspace, slug, sectionId); // A recording that was deleted meanwhile leaves no preview.
    files.publish();
    return { original, cleaned, version: String(Date.now()) };
  });
}

function requireSource(workspace: Workspace, slug: string, sectionId: string): string {
  const source = sourceFor(workspace, slug, requireSection(workspace.getScript(slug), sectionId));
  if (!source) throw new Error("Record and save this section first.");
  return source;
}
