import { componentPositions, problemKey } from "../src/shared/component-problems.ts";
import { clamp } from "../src/shared/base/numbers.ts";
import { isComponentClip } from "../src/shared/schema/manifest.ts";
import { allClipPlacementsFromManifest, listAllClips, viewStart } from "../src/shared/schema/placements.ts";
import type { StageError } from "../src/shared/stage-protocol.ts";
import { post } from "./host.ts";
import { plainMessage } from "./react-messages.ts";
import { currentDuration, RENDER_MODE, state } from "./state.ts";

/** Tells where playback stands. A frame past the end of what is shown becomes the last one. */
export function reportFrame(): void {
  const durationInFrames = currentDuration();
  state.frame = clamp(state.frame, 0, durationInFrames - 1);
  post({ type: "frame", frame: state.frame, playing: state.playing, durationInFrames });
}

export function reportPreviewStatus(): void {
  const { manifest, componentMap, loaded, buffering } = state;
  const complete =
    manifest &&
    listAllClips(manifest).every(
      (clip) => !isComponentClip(clip) || loaded.has(componentMap[clip.component] ?? ""),
    );
  if (!complete) post({ type: "previewStatus", state: "loading", message: "Preparing preview…" });
  else if (buffering) post({ type: "previewStatus", state: "buffering", message: "Buffering footage…" });
  else post({ type: "previewStatus", state: "ready" });
}

/** By their keys, with the clips that they came from as those were. */
const reported = new Map<string, { error: StageError; origin: string[] }>();
const inRenderMode: StageError[] = [];

/** Modules whose next version is on its way. What the old one still draws wrong is nobody's business any more. */
export const outgoing = new Set<string>();

/**
 * Reports a problem once, with its frame in the whole video. One that names no module belongs to the module that its
 * stack names first.
 */
export function reportStageError(problem: StageError): void {
  const module = problem.module ?? componentPositions(problem.stack ?? "")[0]?.module;
  if (module !== undefined && problem.kind === "render" && outgoing.has(module)) return;
  const error = module === undefined ? { ...problem } : { ...problem, module };
  const key = problemKey(error);
  if (reported.has(key)) return;
  if (error.frame !== undefined && state.manifest) error.frame += viewStart(state.manifest, state.view);
  reported.set(key, { error, origin: originOf(error) });
  if (RENDER_MODE) inRenderMode.push(error);
  post({ type: "error", error });
}

/** A module that is loaded again may report its problems again. */
export function forgetErrorsOf(module: string): void {
  for (const key of reported.keys()) if (key.includes(`|${module}|`)) reported.delete(key);
}

/** Takes back the errors of clips that have other props or another length now, or are no longer there. */
export function takeBackErrors(): void {
  for (const [key, { error, origin }] of reported) {
    const now = new Set(originOf(error));
    if (origin.every((clip) => now.has(clip))) continue;
    reported.delete(key);
    post({ type: "errorGone", error });
  }
}

/** An error's clip as text, with all that the error may depend on; every clip of its component, when it names none. */
function originOf({ clipId, module }: StageError): string[] {
  const { manifest, componentMap, view } = state;
  const clips = manifest ? allClipPlacementsFromManifest(manifest) : [];
  const own = clips.filter(({ clip }) =>
    clipId === undefined
      ? isComponentClip(clip) && componentMap[clip.component] === module
      : clip.id === clipId,
  );
  return own.map(({ clip, ancestors }) =>
    JSON.stringify([
      isComponentClip(clip) && clip.component,
      clip.durationInFrames,
      [...ancestors, clip].map(({ id, props }) => ({ ...props, ...view.propOverrides[id] })),
    ]),
  );
}

/** Every problem since the page loaded, in render mode. */
export const errorsSoFar = (): StageError[] => [...inRenderMode];

/** Message and stack of anything that was thrown. */
export function describeThrown(thrown: unknown): Pick<StageError, "message" | "stack"> {
  if (thrown instanceof Error) {
    return { message: plainMessage(thrown.message), ...(thrown.stack && { stack: thrown.stack }) };
  }
  try {
    return { message: String((thrown as Partial<Error> | null)?.message ?? thrown) };
  } catch {
    return { message: "Something was thrown that has no text." };
  }
}
