import { videoPaths } from "../../../src/shared/workspace/videos.ts";
import { isComponentClip, listAllClips, type VideoManifest } from "../../../src/shared/schema/browser.ts";
import type { Diagnostic, StudioSnapshot } from "../../../src/shared/studio-protocol.ts";
import { missingComponentDiagnostics, withMissingComponents } from "../stage/problems/index.ts";

export interface VideoProblems {
  diagnostics: Diagnostic[];
  errors: Diagnostic[];
  /** Clips that an error names, or whose component has one. */
  problemClipIds: ReadonlySet<string>;
  /** Clips whose component has stopped the stage. */
  disabledClipIds: ReadonlySet<string>;
}

/** What is wrong with the video on show, and with which of its clips. */
export function videoProblems(
  { video, diagnostics: known, componentMap }: StudioSnapshot,
  manifest: VideoManifest,
): VideoProblems {
  const clips = listAllClips(manifest).filter(isComponentClip);
  const missing = missingComponentDiagnostics({
    clips: clips.map(({ id, component }) => ({ clipId: id, component })),
    componentMap,
    file: videoPaths(video).manifest,
    unmappedIsPending: true,
  });
  const diagnostics = withMissingComponents(known, missing);
  const errors = diagnostics.filter(({ severity }) => severity === "error");

  const clipsOf = (problems: readonly Diagnostic[]) => {
    const modules = new Set(problems.map(({ module }) => module));
    return clips.filter(
      ({ component }) => modules.has(component) || modules.has(componentMap[component] ?? ""),
    );
  };
  const named = errors.flatMap(({ clipId }) => clipId ?? []);
  const hangs = diagnostics.filter(({ source }) => source === "hang");
  return {
    diagnostics,
    errors,
    problemClipIds: new Set([...named, ...clipsOf(errors).map(({ id }) => id)]),
    disabledClipIds: new Set(clipsOf(hangs).map(({ id }) => id)),
  };
}
