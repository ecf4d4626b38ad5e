import { releaseTake } from "../../../shared/narration/recorded-sections.ts";
import type { Workspace } from "../../workspace/index.ts";
import { playsTake, removeFiles, removeRecordings, unusedFinalFiles } from "../session/files.ts";
import { withSections } from "../session/script.ts";
import { updateSection } from "../session/session.ts";

/**
 * Deletes a section's recording and gives the section its written text back. A file that was attached after the take
 * stays its narration. Files go last: when a document can't be saved, nothing is lost.
 */
export function discardTake(workspace: Workspace, slug: string, sectionId: string): void {
  const script = workspace.getScript(slug);
  const section = script.sections.find(({ id }) => id === sectionId);
  const finals: string[] = [];
  if (section?.take) {
    const { take, ...attached } = section;
    const released = playsTake(slug, section) ? releaseTake(section) : { ...attached, text: take.scriptText };
    workspace.saveScript(slug, withSections(script, [released]));
    finals.push(...unusedFinalFiles(workspace, slug, sectionId));
  }
  updateSection(workspace, slug, sectionId, () => undefined);
  removeRecordings(workspace, slug, sectionId);
  removeFiles(workspace, finals);
}
