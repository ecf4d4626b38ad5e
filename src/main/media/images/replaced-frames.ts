/** A page records a new frame in the storyboard itself, so the frame that it replaces waits for the page's save. */
import type { Storyboard } from "../../../shared/workspace/storyboard.ts";
import { MEDIA_FOLDERS, type Workspace } from "../../workspace/index.ts";
import { removeReplaced } from "../generated-files.ts";

export const FRAMES_FOLDER = `${MEDIA_FOLDERS.image}/storyboards`;

/** New frame → the frame that it replaces. */
const replacements = new WeakMap<Workspace, Map<string, string | undefined>>();

export function noteReplacement(workspace: Workspace, previous: string | undefined, next: string): void {
  replacements.set(workspace, (replacements.get(workspace) ?? new Map()).set(next, previous));
}

/** Called after a page has saved a storyboard: deletes the frames that its new ones have replaced. */
export function removeReplacedFrames(workspace: Workspace, saved: Storyboard): void {
  const waiting = replacements.get(workspace);
  if (!waiting?.size) return;
  for (const { image = "" } of saved.scenes) {
    removeReplaced(workspace, waiting.get(image), [FRAMES_FOLDER]);
    waiting.delete(image);
  }
}
