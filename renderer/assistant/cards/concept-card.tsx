import { Check, ChevronDown, ChevronUp, Dot, X } from "lucide-react";
import { useState, type ReactNode } from "react";
import { clockTime } from "../../../src/shared/base/times.ts";
import { api } from "../../api.ts";
import {
  Badge,
  Button,
  classes,
  FilePicture,
  FormField,
  IconButton,
  TextArea,
  toastError,
} from "../../shell/kit/index.ts";
import { useWorkspaceQuery } from "../../shell/workspace/index.ts";
import { textOf } from "../conversation/messages.ts";
import { conceptMeta, isAttachedCopy, type ConceptOutput } from "./concepts.ts";
import { CARD } from "./look.ts";
import { useToolDecision } from "./tool-decisions.tsx";

const PILLS = {
  ready: { label: "Ready", tone: "neutral", icon: <Dot size={10} strokeWidth={10} /> },
  accepted: { label: "Accepted", tone: "success", icon: <Check size={11} /> },
  declined: { label: "Declined", tone: "danger", icon: <X size={11} /> },
} as const;

/** Whether a copy of the concept is among its video's references, whoever has put it there. */
function useConceptAttached({ video, path }: ConceptOutput): boolean {
  const { data } = useWorkspaceQuery(() => api.videos.listReferences(video), [video]);
  return data?.some(({ name }) => isAttachedCopy(name, path)) ?? false;
}

/** A concept still, to attach to the brief or to decline. It folds up once that is settled. */
export function ConceptImageCard({ output, toolCallId }: { output: ConceptOutput; toolCallId: string }) {
  const [decision, decide] = useToolDecision(toolCallId);
  const isAttached = useConceptAttached(output) || output.attached === true;
  const status = isAttached ? "accepted" : (decision?.status ?? "ready");
  const [fold, setFold] = useState({ status, expanded: status === "ready", byUser: false });
  if (fold.status !== status) setFold({ status, expanded: status === "ready", byUser: false });
  const [reason, setReason] = useState("");
  const [asksReason, setAsksReason] = useState(false);
  const [attaching, setAttaching] = useState(false);

  const toggle = () => setFold({ status, expanded: !fold.expanded, byUser: true });
  const attach = async () => {
    setAttaching(true);
    await api.videos.attachConcept(output.video, output.path).then(
      () => decide({ status: "accepted" }),
      (error: unknown) => toastError(error, "Could not attach that image"),
    );
    setAttaching(false);
  };
  const decline = () => {
    decide({ status: "declined", ...(reason.trim() && { reason: reason.trim() }) });
    setAsksReason(false);
  };

  const title = textOf(output.title);
  const meta = conceptMeta(output);
  if (!fold.expanded) {
    const { label, tone, icon } = PILLS[status];
    return (
      <button
        type="button"
        autoFocus={fold.byUser}
        aria-expanded={false}
        onClick={toggle}
        className={classes(
          CARD,
          "flex items-center gap-2 p-1.5 pr-2 text-left transition-colors hover:border-line-strong",
        )}
      >
        <FilePicture
          path={output.path}
          fallback={null}
          className="h-9 w-14 shrink-0 rounded-sm bg-sunken object-cover"
        />
        <span className="min-w-0 flex-1">
          <span className="block truncate text-sm font-medium">{title}</span>
          {meta && <span className="block truncate text-xs text-muted">{meta}</span>}
        </span>
        <Badge tone={tone}>
          {icon}
          {label}
        </Badge>
        <ChevronDown size={14} className="shrink-0 text-muted" />
      </button>
    );
  }

  const time = decision?.status === status ? clockTime(decision.at) : "";
  return (
    <section aria-label={title} className={classes(CARD, "overflow-hidden")}>
      <FilePicture path={output.path} alt={title} className="aspect-video w-full bg-sunken object-cover" />
      <div className="flex flex-col gap-2.5 p-3">
        <div className="flex items-start gap-2">
          <div className="min-w-0 flex-1 wrap-anywhere">
            <h3 className="font-semibold">{title}</h3>
            {meta && <p className="text-xs text-muted">{meta}</p>}
          </div>
          <IconButton
            size="sm"
            autoFocus={fold.byUser}
            label="Collapse concept"
            icon={<ChevronUp />}
            className="text-muted"
            onClick={toggle}
          />
        </div>
        {status === "accepted" && (
          <Verdict accepted title="Attached to brief" time={time && `Added ${time}`}>
            This concept has been added to the brief.
          </Verdict>
        )}
        {status === "declined" && (
          <Verdict title="Not a fit for the brief" time={time && `Declined ${time}`}>
            {decision?.reason && (
              <>
                <span className="block font-medium">Reason</span>
                <span className="whitespace-pre-wrap text-ink select-text">{decision.reason}</span>
              </>
            )}
          </Verdict>
        )}
        <p className="text-sm wrap-anywhere text-muted select-text">{output.concept}</p>
        {status === "ready" && asksReason ? (
          <>
            <FormField label="Reason">
              <TextArea
                autoFocus
                rows={2}
                placeholder="Style, subject, or layout"
                value={reason}
                onChange={(event) => setReason(event.target.value)}
              />
            </FormField>
            <div className="flex justify-end gap-1.5">
              <Button size="sm" variant="ghost" onClick={() => setAsksReason(false)}>
                Back
              </Button>
              <Button size="sm" onClick={decline}>
                Decline
              </Button>
            </div>
          </>
        ) : (
          status !== "accepted" && (
            <div className="flex justify-end gap-1.5">
              {status === "ready" && (
                <Button size="sm" disabled={attaching} onClick={() => setAsksReason(true)}>
                  Not a fit
                </Button>
              )}
              <Button
                size="sm"
                variant={status === "ready" ? "solid" : "outline"}
                disabled={attaching}
                onClick={attach}
              >
                {attaching ? "Attaching…" : "Attach to brief"}
              </Button>
            </div>
          )
        )}
      </div>
    </section>
  );
}

const Verdict = ({
  accepted,
  title,
  time,
  children,
}: {
  accepted?: boolean;
  title: string;
  time: string;
  children: ReactNode;
}) => (
  <div className={classes("rounded-md px-2.5 py-2 text-xs", accepted ? "bg-success-soft" : "bg-danger-soft")}>
    <div className="flex flex-wrap items-center justify-between gap-x-2">
      <span
        className={classes(
          "flex items-center gap-1.5 text-sm font-medium",
          accepted ? "text-success-ink" : "text-danger-ink",
        )}
      >
        {accepted ? <Check size={14} /> : <X size={14} />}
        {title}
      </span>
      {time && <span className="text-muted">{time}</span>}
    </div>
    {children && <p className="mt-1 wrap-anywhere text-muted">{children}</p>}
  </div>
);
