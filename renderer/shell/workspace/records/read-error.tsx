import { TriangleAlert } from "lucide-react";
import type { StageId } from "../../../../src/shared/workspace/workflow.ts";
import { Banner, Button, EmptyState } from "../../kit/index.ts";
import type { SyncedRecord } from "./synced-record.ts";
import { useStore } from "../../../store.ts";

/** Why a stage's file can't be read: in place of the tab, or above what was read before. Nothing while it can. */
export function ReadError({ stage, record }: { stage: StageId; record: SyncedRecord<any> }) {
  const { value, readError } = useStore(record);
  if (!readError) return null;
  const title = `This ${stage} can't be read`;
  const tryAgain = (
    <Button size={value ? "sm" : "md"} onClick={() => void record.refresh()}>
      Try again
    </Button>
  );
  return value ? (
    <div className="px-4 pt-3">
      <Banner tone="danger" icon={<TriangleAlert />} actions={tryAgain}>
        <span className="font-medium">{title}.</span> {readError}
      </Banner>
    </div>
  ) : (
    <EmptyState icon={<TriangleAlert />} title={title} actions={tryAgain}>
      <span className="select-text">{readError}</span>
    </EmptyState>
  );
}
