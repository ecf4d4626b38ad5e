import { STAGE_IDS, stageLabel, type StageId } from "../../src/shared/workflow.ts";
import { Centered, ViewToolbar } from "../kit/index.ts";
import { StageBar, type EditorTab } from "../workspace/index.ts";

const isStage = (tab: EditorTab): tab is StageId => STAGE_IDS.includes(tab as StageId);

/** Stands for a tab that has no view yet. Its stage can be approved all the same. */
export function UnreadyTab({ tab }: { tab: EditorTab }) {
  const title = isStage(tab) ? stageLabel(tab) : tab === "assets" ? "Assets" : "Components";
  return (
    <>
      <ViewToolbar title={title} trailing={isStage(tab) && <StageBar stage={tab} />} />
      <Centered>This part of Ostrel isn't ready yet.</Centered>
    </>
  );
}
