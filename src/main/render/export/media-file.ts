import { existsSync } from "node:fs";
import { originalMediaPath } from "../../../shared/background.ts";
import { resolveInside, type Workspace } from "../../workspace/index.ts";

/** The file behind a media source; null when there is none in the workspace. */
export function mediaFile(workspace: Workspace, src: string): string | null {
  const path = originalMediaPath(src);
  if (!path) return null;
  try {
    const file = resolveInside(workspace.root, path);
    return existsSync(file) ? file : null;
  } catch {
    return null;
  }
}
