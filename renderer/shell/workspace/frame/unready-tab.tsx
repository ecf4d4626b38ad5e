import { stageLabel, type StageId } from "../../../../src/shared/workspace/workflow.ts";
import { Centered, ViewToolbar } from "../../kit/index.ts";
import { StageBar } from "../index.ts";

/** Stands for a stage that has no view yet. It can be approved all the same. */
export const UnreadyTab = ({ tab }: { tab: StageId }) => (
  <>
    <ViewToolbar title={stageLabel(tab)} trailing={<StageBar stage={tab} />} />
    <Centered>This part of Ostrel isn't ready yet.</Centered>
  </>
);
