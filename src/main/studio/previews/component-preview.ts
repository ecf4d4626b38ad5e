import {
  COMPONENT_CLIP_ID,
  type ComponentSetup,
  type StudioSnapshot,
} from "../../../shared/studio-protocol.ts";
import type { Workspace } from "../../workspace/index.ts";
import { ComponentCompiler } from "../compiler.ts";
import { assetVersion } from "./asset-version.ts";
import { componentManifest, componentSetup } from "./setup.ts";

/** By workspace folder: what was compiled once is there for the next preview. */
const compilers = new Map<string, ComponentCompiler>();

function compilerFor({ root }: Workspace): ComponentCompiler {
  let compiler = compilers.get(root);
  if (!compiler) compilers.set(root, (compiler = new ComponentCompiler(root)));
  return compiler;
}

/** When a window closes the workspace. */
export async function disposeComponentPreviews(root: string): Promise<void> {
  const compiler = compilers.get(root);
  compilers.delete(root);
  await compiler?.dispose();
}

/**
 * One component as a video that the page plays itself, from the disk or from unsaved text. One that doesn't compile
 * is answered too, with its problems. `fresh` forgets all that was compiled of it before.
 */
export async function componentPreview({
  workspace,
  component,
  source,
  fresh,
}: {
  workspace: Workspace;
  /** Its path in the workspace. */
  component: string;
  source: string | null;
  fresh: boolean;
}): Promise<{ setup: ComponentSetup; snapshot: StudioSnapshot }> {
  const compiler = compilerFor(workspace);
  if (fresh) await compiler.remove(component);
  const { module, diagnostics } = await (source === null
    ? compiler.build(component)
    : compiler.buildDraft(component, source));
  const setup = componentSetup(workspace, component);
  const snapshot: StudioSnapshot = {
    video: COMPONENT_CLIP_ID,
    manifest: componentManifest(component, setup),
    manifestErrors: [],
    componentMap: { [component]: component },
    modules: [module],
    diagnostics,
    assetBase: `qx-media://${workspace.manifest.id}/`,
    assetVersion: await assetVersion(workspace),
    backgrounds: {},
    processing: null,
  };
  return { setup, snapshot };
}
