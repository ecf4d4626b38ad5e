import { ChevronRight, CircleCheck } from "lucide-react";
import { useState, type ReactNode } from "react";
import type { ErrorReport } from "../../../src/shared/assistant/chat.ts";
import { TIER_INFO } from "../../../src/shared/assistant/model-tiers.ts";
import { api } from "../../api.ts";
import { Badge, Banner, Button, Checkbox, CopyButton, Dialog, toastError } from "../../shell/kit/index.ts";
import { ERROR_TYPE_LABELS, type AssistantErrorType } from "./error-report.ts";

const TITLE = "The assistant hit an error";
const SHARE = "Share this error with the developers";

interface AssistantErrorDialogProps {
  report: ErrorReport;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onRetry: () => void;
}

/** Explains one failed turn, and sends its report if the user agrees. */
export function AssistantErrorDialog({ report, open, onOpenChange, onRetry }: AssistantErrorDialogProps) {
  const [agreed, setAgreed] = useState(false);
  const [submitting, setSubmitting] = useState(false);
  const [result, setResult] = useState<{ file: string; sent: boolean } | null>(null);
  const type = report.type as AssistantErrorType;
  const reason = type === "MODEL_ERROR" ? "" : ` (${ERROR_TYPE_LABELS[type].toLowerCase()})`;

  const submit = () => {
    setSubmitting(true);
    api.chat
      .reportError(report)
      .then(setResult, toastError)
      .finally(() => setSubmitting(false));
  };
  const retry = () => {
    onOpenChange(false);
    onRetry();
  };

  return (
    <Dialog
      open={open}
      onClose={() => onOpenChange(false)}
      title={TITLE}
      hideTitle
      flush
      focus="dialog"
      width={780}
    >
      <div className="flex">
        <div className="hidden w-56 shrink-0 place-items-center border-r border-line bg-panel lg:grid">
          <AssistantErrorIllustration />
        </div>
        <div className="flex min-w-0 flex-1 flex-col gap-4 p-6">
          <div>
            <Badge tone="danger">Something went wrong</Badge>
            <p aria-hidden className="mt-2 font-display text-lg font-semibold">
              {TITLE}
            </p>
            <p className="mt-1 text-pretty text-muted">
              {`We couldn't finish that request${reason}. You can try again, or send the error to the developers so they can look into it.`}
            </p>
          </div>
          <ErrorDetails report={report} />
          {result ? (
            <ReportResult reference={report.reference} {...result} />
          ) : (
            <Checkbox label={SHARE} checked={agreed} onChange={setAgreed}>
              <span className="font-medium">{SHARE}</span>
              <span className="mt-0.5 block text-xs text-pretty text-muted">
                By submitting, you'll share your current conversation and details about this video (its
                settings, script, storyboard outline, and production stage) along with the error, so the team
                can review and debug it. Media files and API keys are not included.
              </span>
            </Checkbox>
          )}
          <div className="flex justify-end gap-2">
            <Button onClick={retry}>Try again</Button>
            {!result && (
              <Button variant="solid" busy={submitting} disabled={!agreed || submitting} onClick={submit}>
                Submit error
              </Button>
            )}
          </div>
        </div>
      </div>
    </Dialog>
  );
}

function ErrorDetails({ report }: { report: ErrorReport }) {
  const { type, message, at, videoTitle, stage, tier, reference } = report;
  return (
    <details open className="group rounded-lg border border-line text-sm">
      <summary className="flex items-center gap-1.5 rounded-lg px-3 py-2 font-medium">
        <ChevronRight size={14} className="text-muted transition-transform group-open:rotate-90" />
        Error details
      </summary>
      <dl className="grid grid-cols-[88px_minmax(0,1fr)] items-baseline gap-y-1.5 border-t border-line px-3 py-2.5">
        <Row label="Error type">
          <span className="font-mono text-xs">{type}</span>
        </Row>
        <Row label="Message">
          <span className="block max-h-28 overflow-y-auto">{message}</span>
        </Row>
        <Row label="Time">
          {new Date(at).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" })}
        </Row>
        {videoTitle && <Row label="Video">{stage ? `${videoTitle} · ${stage} stage` : videoTitle}</Row>}
        {tier && <Row label="Tier">{TIER_INFO[tier].name}</Row>}
        <Row label="Reference">
          <span className="-my-1 flex items-center gap-1 font-mono text-xs">
            {reference}
            <CopyButton text={reference} label="Copy reference" />
          </span>
        </Row>
      </dl>
    </details>
  );
}

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <>
    <dt className="text-muted">{label}</dt>
    <dd className="wrap-anywhere select-text">{children}</dd>
  </>
);

const ReportResult = ({ reference, file, sent }: { reference: string; file: string; sent: boolean }) => (
  <Banner
    tone="success"
    icon={<CircleCheck />}
    actions={
      !sent && (
        <Button size="sm" onClick={() => api.chat.revealReport(file).catch(() => {})}>
          Show file
        </Button>
      )
    }
  >
    <span className="font-medium">{sent ? "Sent to the developers." : "Report saved."}</span>{" "}
    {sent
      ? `Quote ${reference} if you follow up.`
      : `Send the file to the developers and quote ${reference}.`}
  </Banner>
);

const AssistantErrorIllustration = () => (
  <svg
    role="img"
    aria-label="A clapperboard showing a warning"
    viewBox="0 0 160 160"
    width={160}
    strokeWidth={2}
    strokeLinejoin="round"
    strokeLinecap="round"
  >
    <circle cx="80" cy="82" r="74" className="fill-accent-soft" />
    <g transform="rotate(-13 32 66)">
      <rect x="32" y="48" width="96" height="17" rx="4" className="fill-raised stroke-muted" />
      <path d="M52 49h12l-9 15H43zm26 0h12l-9 15H69zm26 0h12l-9 15H95z" className="fill-accent" />
    </g>
    <rect x="32" y="68" width="96" height="60" rx="6" className="fill-raised stroke-muted" />
    <path d="m80 81 19 33H61z" strokeWidth={3} className="fill-warning-soft stroke-warning" />
    <path d="M80 93v9m0 6v.1" strokeWidth={3} className="stroke-warning-ink" />
  </svg>
);
