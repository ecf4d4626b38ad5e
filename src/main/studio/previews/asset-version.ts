import type { AllowedImport, CompiledModule } from "../../../shared/studio-protocol.ts";
import type { Workspace } from "../../workspace/index.ts";

/** By workspace id: what its media files were when somebody last asked, and the number that this has. */
const known = new Map<string, { files: string; version: number }>();
let latest = 0;

/**
 * A number that changes with the workspace's media files. A picture that is replaced keeps its address, and what shows
 * it looks otherwise all the same.
 */
export function assetVersion(workspace: Workspace): number {
  const { id } = workspace.manifest;
  const files = workspace
    .listAssets()
    .map(({ path, size, updatedAt }) => `${path}|${size}|${updatedAt}`)
    .join("\n");
  let state = known.get(id);
  if (state?.files !== files) known.set(id, (state = { files, version: ++latest }));
  return state.version;
}

const MEDIA: AllowedImport = "ostrel/media";

/** Whether components can show media files: the others stay as they are whatever becomes of these. */
export const showsMedia = (modules: readonly CompiledModule[]): boolean =>
  modules.some(({ code }) => code?.includes(MEDIA));
