import { problemKey } from "../../../shared/component-problems.ts";
import type { StageError } from "../../../shared/stage-protocol.ts";

/** A file name that every system takes. */
export function defaultExportName({ title, formatId }: { title: string; formatId: string }): string {
  const name = title
    .replace(/[^\w. -]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return `${name || "video"}-${formatId.replace(/[/\\]/g, "_")}.mp4`;
}

/** Three problems in one line. Several windows meet the same one at different frames: the first frame counts. */
export function describeErrors(errors: readonly StageError[]): string {
  const distinct = new Map<string, StageError>();
  for (const error of errors.toSorted((a, b) => (a.frame ?? 0) - (b.frame ?? 0))) {
    const key = problemKey(error);
    if (!distinct.has(key)) distinct.set(key, error);
  }
  return [...distinct.values()]
    .slice(0, 3)
    .map(({ module, clipId, frame, message }) => {
      const place = clipId === undefined ? "" : ` (clip ${clipId}, frame ${frame})`;
      return `${module ?? "stage"}${place}: ${message}`;
    })
    .join("; ");
}
