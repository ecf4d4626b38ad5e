/*
 * Reads a video's script and stored session, has reconcileSession bring them in line, saves the
 * session if its entries changed, and returns it with the steps to show.
 */
import { stableJson } from "../../../shared/base/hash.ts";
import type { NarrationSnapshot } from "../../../shared/narration/session.ts";
import { existsInside, type Workspace } from "../../workspace/index.ts";
import { runningSections } from "./jobs.ts";
import { reconcileSession } from "./reconcile.ts";
import { readSession, writeSession } from "./session.ts";

/** Returns how far a video's narration has come. */
export function snapshot(workspace: Workspace, slug: string): NarrationSnapshot {
  const script = workspace.getScript(slug);
  const stored = readSession(workspace, slug);
  const { session, steps } = reconcileSession({
    slug,
    session: stored,
    script,
    exists: (file) => existsInside(workspace.root, file),
    running: runningSections(workspace, slug),
  });
  // Two empty sets of entries compare as equal, so looking at a video that was never recorded
  // creates no session.json.
  if (stableJson(session.sections) !== stableJson(stored.sections)) writeSession(workspace, slug, session);
  return { slug, title: script.title || slug, steps, session };
}
