import { stableJson } from "../../../shared/base/hash.ts";
import type { NarrationSnapshot } from "../../../shared/narration/session.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import { existsInside, isFolderName, type Workspace } from "../../workspace/index.ts";
import { removeRecordings } from "./files.ts";
import { runningSections } from "./jobs.ts";
import { bySection, reconcileSession } from "./reconcile.ts";
import { readSession, writeSession } from "./session.ts";

/** Returns how far a video's narration has come, and deletes the recordings of sections that have left the script. */
export function snapshot(workspace: Workspace, slug: string): NarrationSnapshot {
  // Asked on both sides of the read: another program may be replacing the file just now.
  const wasSettled = isScriptSettled(workspace, slug);
  const script = workspace.getScript(slug);
  const isSettled = wasSettled && isScriptSettled(workspace, slug);

  const stored = readSession(workspace, slug);
  const { session, steps, orphaned } = reconcileSession({
    session: stored,
    script,
    exists: (file) => existsInside(workspace.root, file),
    running: runningSections(workspace, slug),
  });
  const sections = isSettled ? session.sections : { ...session.sections, ...bySection(orphaned) };
  if (stableJson(sections) !== stableJson(stored.sections)) {
    writeSession(workspace, slug, { ...session, sections });
  }
  for (const { sectionId } of isSettled ? orphaned : []) {
    if (isFolderName(sectionId)) removeRecordings(workspace, slug, sectionId);
  }
  return { slug, title: script.title || slug, steps, session };
}

/**
 * Whether a section that the script lacks is gone for good. A missing script (during a sync or a checkout) reads as an
 * empty one, and a change that waits for review may be undone.
 */
function isScriptSettled(workspace: Workspace, slug: string): boolean {
  const { script } = videoPaths(slug);
  return existsInside(workspace.root, script) && !workspace.closed && !workspace.db.getReview(script);
}
