import type { CompiledModule, StudioSnapshot, StudioUpdate } from "../../../../src/shared/studio-protocol.ts";

/** The snapshot with what an update brings. What changed comes last among the modules. */
export function mergeStudioSnapshot(
  previous: StudioSnapshot,
  { modules = [], removedModules = [], ...update }: StudioUpdate,
): StudioSnapshot {
  const replaced = new Set([...removedModules, ...modules.map(({ id }) => id)]);
  const isKept = ({ id }: CompiledModule) => !replaced.has(id);
  return {
    ...previous,
    ...update,
    manifest: update.manifest ?? previous.manifest,
    modules: replaced.size > 0 ? [...previous.modules.filter(isKept), ...modules] : previous.modules,
  };
}
