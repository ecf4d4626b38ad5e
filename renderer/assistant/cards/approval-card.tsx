import { Check, ClipboardCheck } from "lucide-react";
import { useState } from "react";
import { fieldsOf } from "../../../src/shared/base/objects.ts";
import { STAGE_IDS, stageLabel, type StageId } from "../../../src/shared/workspace/workflow.ts";
import { Button, classes, toast, toastError } from "../../shell/kit/index.ts";
import { useWorkspace } from "../../shell/workspace/index.ts";
import { recordsOf, textOf } from "../conversation/messages.ts";
import { useLinks } from "../messages/links.tsx";
import { StatusMark } from "../messages/status-lines.tsx";
import { CARD } from "./look.ts";

type ApprovalOutput = { stage: StageId } & Record<string, unknown>;

/** A request that failed has an error in place of its stage. */
export const isApprovalOutput = (output: unknown): output is ApprovalOutput =>
  STAGE_IDS.includes(fieldsOf(output).stage as StageId) && !fieldsOf(output).error;

/** A stage that the assistant holds to be done. For the active video it shows how the stage stands now. */
export function ApprovalCard({ output }: { output: ApprovalOutput }) {
  const { activeVideo, workflow, approveStage } = useWorkspace();
  const { follow } = useLinks();
  const [busy, setBusy] = useState(false);
  const { stage } = output;
  const isActive = activeVideo !== null && activeVideo.slug === output.video;
  const live =
    isActive && workflow?.video === activeVideo.slug
      ? workflow.stages.find(({ id }) => id === stage)
      : undefined;
  const label = stageLabel(stage);
  const open = () => follow({ kind: "tab", tab: stage, video: textOf(output.video) });

  const approve = async () => {
    setBusy(true);
    await approveStage(stage).then(() => toast.success(`${label} approved`), toastError);
    setBusy(false);
  };

  return (
    <section aria-label={`${label} ready for review`} className={CARD}>
      <div className="p-3">
        <h3 className="flex items-center gap-2 font-semibold">
          <ClipboardCheck size={16} className="shrink-0 text-accent-ink" />
          {`${label} ready for review`}
        </h3>
        <p className="mt-1 text-sm wrap-anywhere text-muted select-text">{textOf(output.summary)}</p>
        <ul className="mt-2.5 flex flex-col gap-1.5 text-sm empty:hidden">
          {recordsOf(live?.checks ?? output.checks).map(({ label, ok, required }, index) => (
            <li key={index} className={classes("flex gap-2 *:first:mt-0.5", !ok && "text-muted")}>
              {ok ? (
                <StatusMark status="done" />
              ) : (
                <span
                  role="img"
                  aria-label="To do"
                  className="size-3.5 shrink-0 rounded-full border border-line-strong"
                />
              )}
              {textOf(label)}
              {!required && !ok && " (recommended)"}
            </li>
          ))}
        </ul>
      </div>
      <footer className="flex flex-wrap items-center justify-end gap-1.5 border-t border-line px-3 py-2">
        {(live?.approvedAt ?? output.approvedAt) ? (
          <span className="flex h-6 flex-1 items-center gap-1.5 text-sm font-medium text-success-ink">
            <Check size={15} />
            Approved
          </span>
        ) : (
          <>
            <Button size="sm" onClick={open}>{`Open ${label.toLowerCase()}`}</Button>
            <Button
              size="sm"
              variant="solid"
              busy={busy}
              disabled={busy || !isActive || !(live?.ready ?? output.ready)}
              onClick={approve}
            >
              {`Approve ${label.toLowerCase()}`}
            </Button>
          </>
        )}
      </footer>
    </section>
  );
}
