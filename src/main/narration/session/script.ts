import {
  requireSection,
  speakerMode,
  type Script,
  type ScriptSection,
} from "../../../shared/workspace/script.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import type { Workspace } from "../../workspace/index.ts";

export const speakerOf = (script: Script, { speakerId }: ScriptSection) =>
  script.speakers?.find(({ id }) => id === speakerId);

export const isManual = (script: Script, section: ScriptSection): boolean =>
  speakerMode(speakerOf(script, section)) === "manual";

/** Returns a section that may be recorded now. */
export function sectionFor(workspace: Workspace, slug: string, sectionId: string): ScriptSection {
  const script = workspace.getScript(slug);
  const section = requireSection(script, sectionId);
  if (!isManual(script, section)) throw new Error("Only sections with a manual speaker are recorded here.");
  return section;
}

/** Returns the script with these sections in the place of those with their ids. */
export const withSections = (script: Script, changed: readonly ScriptSection[]): Script => ({
  ...script,
  sections: script.sections.map((section) => changed.find(({ id }) => id === section.id) ?? section),
});

/** Call after saving the script for the user: their change mustn't wait for review as the assistant's. */
export function acceptScriptReview(workspace: Workspace, slug: string): void {
  if (!workspace.closed) workspace.noteUserSave(videoPaths(slug).script);
}
