import { extensionOf } from "../../../shared/workspace/files.ts";
import { resolveInside, type Workspace } from "../../workspace/index.ts";
import { modelImage } from "./model-image.ts";

const RASTER = new Set([".png", ".jpg", ".jpeg", ".webp"]);
const MOST_REFERENCES = 3;
const MOST_REFERENCE_BYTES = 20 * 1024 * 1024;

/** A workspace picture as a model gets it; null for whatever isn't one. */
export async function readFrame(workspace: Workspace, rel: string | undefined): Promise<Uint8Array | null> {
  try {
    return rel ? ((await modelImage(resolveInside(workspace.root, rel)))?.data ?? null) : null;
  } catch {
    return null;
  }
}

/** The first three pictures among the brief's references; none when they can't be listed. */
export async function styleReferences(workspace: Workspace, slug: string): Promise<Uint8Array[]> {
  const pictures: Uint8Array[] = [];
  try {
    for (const { path, size } of workspace.listReferences(slug)) {
      if (!RASTER.has(extensionOf(path)) || size > MOST_REFERENCE_BYTES) continue;
      const picture = await readFrame(workspace, path);
      if (picture && pictures.push(picture) === MOST_REFERENCES) break;
    }
  } catch {
    // A picture can be made without them.
  }
  return pictures;
}
