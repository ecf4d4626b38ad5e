import fs from "node:fs";
import path from "node:path";
import type { AllowedImport, CompiledModule } from "../../../shared/studio-protocol.ts";
import { LAYOUT, type Workspace } from "../../workspace/index.ts";

/** By workspace id: what its media files were when somebody last asked, and the number that this has. */
const known = new Map<string, { files: string; version: number }>();
let latest = 0;

/**
 * A number that changes with the workspace's media files. A picture that is replaced keeps its address, and what shows
 * it looks otherwise all the same. Nothing stands still meanwhile: it is asked for after each edit, and on a network disk
 * hundreds of files take seconds.
 */
export async function assetVersion({ root, manifest: { id } }: Workspace): Promise<number> {
  const files = (await statesIn(path.join(root, LAYOUT.assets))).join("\n");
  let state = known.get(id);
  if (state?.files !== files) known.set(id, (state = { files, version: ++latest }));
  return state.version;
}

/** Of all files below a folder, but for hidden ones. */
async function statesIn(folder: string): Promise<string[]> {
  const items = await fs.promises.readdir(folder, { withFileTypes: true }).catch(() => []);
  const states = items.map(async (item) => {
    const file = path.join(folder, item.name);
    if (item.name.startsWith(".")) return [];
    if (item.isDirectory()) return statesIn(file);
    const stat = await fs.promises.stat(file).catch(() => null);
    return `${file}|${stat?.size}|${stat?.mtimeMs}`;
  });
  return (await Promise.all(states)).flat();
}

const MEDIA: AllowedImport = "ostrel/media";

/** Whether components can show media files: the others stay as they are whatever becomes of these. */
export const showsMedia = (modules: readonly CompiledModule[]): boolean =>
  modules.some(({ code }) => code?.includes(MEDIA));
