import type { StageState } from "./stage-host.ts";

/** What keeps the picture from being up to date, or null. */
export function stageStatusMessage(
  processing: { message: string } | null | undefined,
  { state, message }: StageState["status"],
  background: string | null | undefined,
): string | null {
  if (processing) return processing.message;
  if (state !== "ready") {
    return message || (state === "buffering" ? "Buffering footage…" : "Preparing preview…");
  }
  return background || null;
}
