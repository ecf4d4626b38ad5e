import { twoDigits } from "../../src/shared/base/times.ts";
import type { NarrationStep } from "../../src/shared/narration/session.ts";

/** Minutes and whole seconds: 1:05. */
export function formatClock(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}

export const sectionName = ({ index }: Pick<NarrationStep, "index">) => `Section ${index + 1}`;

export function stateLabel({ state, mastered }: Pick<NarrationStep, "state" | "mastered">): string {
  if (state === "done") return mastered ? "Done" : "Saved";
  if (state === "needs-review") return "Needs review";
  return state === "recorded" ? "Recorded" : "Not recorded";
}

export const SCRIPT_CHANGED =
  "The script for this section changed after you recorded it. Keep this take, or re-record it reading the new words.";

export const deleteTakeConfirmation = (run: () => unknown) => ({
  title: "Delete this recording?",
  description:
    "Your recording for this section will be permanently deleted, along with any edits. This can't be undone.",
  confirm: "Delete and re-record",
  run,
});
