import { Check, ChevronDown, ListChecks } from "lucide-react";
import { useState } from "react";
import {
  nextStage,
  stageLabel,
  type StageCheck,
  type StageId,
} from "../../../src/shared/workspace/workflow.ts";
import { Button, classes, Popover, toast, toastError, useToolbarDensity } from "../kit/index.ts";
import { useWorkspace } from "./context.tsx";

/** At the end of a stage's toolbar: what it still needs, and its approval. An approved stage has none. */
export function StageBar({ stage }: { stage: StageId }) {
  const { workflow, approveStage, setTab } = useWorkspace();
  const density = useToolbarDensity();
  const [busy, setBusy] = useState(false);
  const status = workflow?.stages.find(({ id }) => id === stage);
  if (!status || status.approvedAt) return null;

  const { checks, ready } = status;
  const label = stageLabel(stage);
  const next = nextStage(stage);
  const narrow = density === "narrow";
  const missing = checks.filter(({ ok, required }) => required && !ok);

  const approve = async () => {
    setBusy(true);
    try {
      const isStillThere = await approveStage(stage);
      toast.success(`${label} approved`, {
        description: next ? `${stageLabel(next)} is unlocked.` : "The video is signed off.",
      });
      if (next && isStillThere) setTab(next);
    } catch (error) {
      toastError(error);
    } finally {
      setBusy(false);
    }
  };

  return (
    <>
      <Popover
        label={`${label} checklist`}
        align="end"
        width={320}
        trigger={
          <Button
            variant="ghost"
            icon={<ListChecks />}
            className="px-2! font-normal! text-muted! tabular-nums"
          >
            {`${checks.filter(({ ok }) => ok).length}/${checks.length}`}
            {!narrow && <ChevronDown className="size-3.5!" />}
          </Button>
        }
      >
        <h2 className="text-sm font-medium">{label} checklist</h2>
        <ul role="list" className="mt-2.5 flex flex-col gap-2">
          {checks.map((check) => (
            <CheckRow key={check.label} check={check} />
          ))}
        </ul>
        <p className="mt-3 border-t border-line pt-2.5 text-xs text-pretty text-muted">
          {`Ask the assistant to fill anything that's missing, then approve to unlock ${
            next ? stageLabel(next).toLowerCase() : "sign-off"
          }.`}
        </p>
      </Popover>
      <Button
        variant={ready ? "solid" : "outline"}
        icon={<Check />}
        busy={busy}
        disabled={!ready || busy}
        tooltip={!ready && ["Still to do:", ...missing.map((check) => check.label)].join("\n")}
        onClick={approve}
      >
        {narrow ? "Approve" : `Approve ${label.toLowerCase()}`}
      </Button>
    </>
  );
}

const CheckRow = ({ check: { label, ok, required } }: { check: StageCheck }) => (
  <li className="flex items-start gap-2.5 text-sm">
    <span
      role="img"
      aria-label={ok ? "Done" : "To do"}
      className={classes(
        "mt-px grid size-4 shrink-0 place-items-center rounded-full",
        ok ? "bg-accent text-on-accent" : "border border-line-strong",
      )}
    >
      {ok ? <Check size={10} strokeWidth={3.5} /> : <span className="size-1 rounded-full bg-faint" />}
    </span>
    <span className={ok ? undefined : "text-muted"}>
      {label}
      {!required && " (recommended)"}
    </span>
  </li>
);
