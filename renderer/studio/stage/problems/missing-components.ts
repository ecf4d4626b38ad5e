import type { Diagnostic } from "../../../../src/shared/studio-protocol.ts";

const escapesWorkspace = (module: string) => /^(\.\.|\/|[a-z]:[\\/])/i.test(module);

const EXAMPLE = "for example ../../components/Title.tsx";

/**
 * Components that can't be shown because of where they are, each once, with the first clip that uses it.
 * `unmappedIsPending`: the timeline may be ahead of what was compiled, so a component that isn't known is no problem.
 */
export function missingComponentDiagnostics({
  clips,
  componentMap,
  file,
  unmappedIsPending = false,
}: {
  clips: readonly { component: string; clipId: string }[];
  componentMap: Record<string, string>;
  file: string;
  unmappedIsPending?: boolean;
}): Diagnostic[] {
  const users = Map.groupBy(clips, ({ component }) => component);
  return [...users].flatMap(([component, [first]]): Diagnostic[] => {
    const module = Object.hasOwn(componentMap, component) ? componentMap[component] : undefined;
    if (!component || (module ? !escapesWorkspace(module) : unmappedIsPending)) return [];
    const message = module
      ? `Component "${component}" points outside this workspace (${module}). Put the file in components/ and reference it from video.json, ${EXAMPLE}.`
      : `Component "${component}" hasn't been compiled. In video.json the path is relative to that file, ${EXAMPLE}, and the file has to exist.`;
    const id = `missing:${component}`;
    const clipId = first!.clipId;
    return [{ id, severity: "error", source: "manifest", message, file, module: component, clipId }];
  });
}

/** Adds what the known problems don't tell already. */
export const withMissingComponents = (
  problems: readonly Diagnostic[],
  missing: readonly Diagnostic[],
): Diagnostic[] => [
  ...problems,
  ...missing.filter(
    ({ id, module }) =>
      !problems.some(
        (known) => known.id === id || known.module === module || (module && known.message.includes(module)),
      ),
  ),
];
