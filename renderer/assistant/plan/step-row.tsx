import { Ban, Circle, CircleAlert, LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";
import type { PlanStep, PlanStepStatus } from "../../../src/shared/assistant/plans.ts";
import { relativeTime } from "../../../src/shared/base/times.ts";
import { classes } from "../../shell/kit/index.ts";
import { StatusMark } from "../messages/status-lines.tsx";

const CLOSED = "text-muted line-through";

const LOOKS: Record<PlanStepStatus, { icon: ReactNode; title?: string; row?: string }> = {
  pending: { icon: <Circle size={15} className="text-line-strong" /> },
  in_progress: {
    icon: (
      <LoaderCircle size={15} className="text-accent-ink motion-safe:animate-[spin_1.6s_linear_infinite]" />
    ),
    title: "font-medium",
    row: "bg-accent-soft",
  },
  completed: { icon: <StatusMark status="done" />, title: CLOSED },
  blocked: {
    icon: <CircleAlert size={15} className="text-warning-ink" />,
    title: "font-medium",
    row: "bg-warning-soft",
  },
  cancelled: { icon: <Ban size={15} className="text-faint" />, title: CLOSED },
};

function describe({ status, description, note, blockedOn, completedAt }: PlanStep): {
  meta: string;
  detail?: string;
} {
  switch (status) {
    case "pending":
      return { meta: "Pending" };
    case "in_progress":
      return { meta: "In progress…", detail: description };
    case "completed":
      return { meta: relativeTime(completedAt ?? "") || "Done" };
    case "blocked":
      return { meta: blockedOn === "approval" ? "Needs approval" : "Needs you", detail: note || description };
    case "cancelled":
      return { meta: "Cancelled", detail: note };
  }
}

export function StepRow({ step }: { step: PlanStep }) {
  const { icon, title, row } = LOOKS[step.status];
  const { meta, detail } = describe(step);
  return (
    <li className={classes("rounded-md px-2 py-1.5", row)}>
      <div className="flex items-center gap-2">
        <span className="grid size-4 shrink-0 place-items-center">{icon}</span>
        <span title={step.title} className={classes("min-w-0 flex-1 truncate text-sm", title)}>
          {step.title}
        </span>
        <span className="text-2xs whitespace-nowrap text-muted">{meta}</span>
      </div>
      {detail && <p className="mt-0.5 ml-6 text-xs wrap-anywhere text-muted select-text">{detail}</p>}
    </li>
  );
}
