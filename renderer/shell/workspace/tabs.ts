import { STAGE_IDS, type StageId, type WorkflowStatus } from "../../../src/shared/workspace/workflow.ts";

export const SUPPORT_TABS = ["components", "assets", "settings"] as const;

/** What the body of the editor can show: the stages of a video, and what supports them. */
export type EditorTab = StageId | (typeof SUPPORT_TABS)[number];

/** Why a tab can't be shown yet, or null when it can. */
export function tabLock(tab: EditorTab, workflow: WorkflowStatus | null): string | null {
  if (!workflow || tab === "assets" || tab === "settings") return null;
  const guarding = tab === "components" ? "media" : tab;
  const find = (id: StageId) => workflow.stages.find((stage) => stage.id === id);
  if (find(guarding)?.unlocked !== false) return null;
  const earlier = STAGE_IDS.slice(0, STAGE_IDS.indexOf(guarding));
  return `Approve the ${earlier.find((id) => !find(id)?.approvedAt) ?? "previous stage"} to unlock`;
}
