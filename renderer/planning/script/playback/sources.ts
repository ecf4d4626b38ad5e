import type { ScriptSection } from "../../../../src/shared/workspace/script.ts";

/** A take's file is replaced under its path when it is cut or mastered; each state has an address of its own. */
export function takeUrl(source: string, { take, durationSeconds }: ScriptSection): string {
  return take
    ? `${source}?v=${encodeURIComponent([take.id, take.masteredAt, durationSeconds].join("-"))}`
    : source;
}

/** The workspace file that a section sounds from. */
export const soundPath = ({ recording, audio }: ScriptSection) => recording?.path ?? audio;

/** Whether it plays with its words beside it. */
export const hasWords = ({ recording, audio, alignment }: ScriptSection) =>
  !recording && !!audio && !!alignment;
