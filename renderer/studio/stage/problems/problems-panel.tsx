/*
 * Shows a video's diagnostics as a list, or a short all-clear when there are none. The diagnostics
 * come in as props and nothing is kept here: choosing a row reports its clip and frame to the
 * parent, while the fix buttons hand diagnostics straight to the assistant. The button at the top
 * sends several at once, the one in a row only its own.
 */
import { CircleAlert, CircleCheck, Sparkles, TriangleAlert } from "lucide-react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Diagnostic, DiagnosticSource } from "../../../../src/shared/studio-protocol.ts";
import { Button, classes, monoClass } from "../../../shell/kit/index.ts";
import { askAssistantToFix } from "./fix-requests.ts";

/**
 * Typed as a full Record, so a new diagnostic source doesn't type-check until it has a label here.
 */
const SOURCE_LABEL: Record<DiagnosticSource, string> = {
  compile: "Compile",
  lint: "Contract",
  evaluate: "Load",
  render: "Render",
  async: "Runtime",
  hang: "Unresponsive",
  manifest: "Timeline",
};

export interface ProblemsPanelProps {
  diagnostics: readonly Diagnostic[];
  /**
   * The frame is left undefined when the diagnostic has none; frame 0 is a real frame.
   */
  onSelectClip: (clipId: string, frame?: number) => void;
}

/** Everything that is wrong with the video, errors first. */
export function ProblemsPanel({ diagnostics, onSelectClip }: ProblemsPanelProps) {
  if (diagnostics.length === 0) {
    return (
      <p className="flex size-full items-center justify-center gap-2 text-sm text-muted">
        <CircleCheck size={16} className="text-success-ink" />
        No problems
      </p>
    );
  }
  // Both lists keep the order in which the diagnostics came, so rows of one severity don't change
  // places.
  const errors = diagnostics.filter(({ severity }) => severity === "error");
  // Whatever isn't an error counts as a warning, so no diagnostic drops out of the list.
  const warnings = diagnostics.filter(({ severity }) => severity !== "error");
  // Has to agree with what the button sends: the errors if there are any, otherwise everything.
  // With 2 errors and 3 warnings it says "errors" and sends those 2; a single diagnostic is just
  // "it".
  const toFix = diagnostics.length === 1 ? "it" : errors.length > 0 ? "errors" : "warnings";
  // Rows are keyed by diagnostic id, so ids have to be unique within the list.
  return (
    <div className="flex size-full flex-col">
      <div className="flex h-9 shrink-0 items-center justify-between gap-3 border-b border-line pr-2 pl-4 text-xs text-muted">
        <span>
          {errors.length > 0 ? plural(errors.length, "error") : "No errors"}
          {warnings.length > 0 && ` · ${plural(warnings.length, "warning")}`}
        </span>
        <Button
          size="sm"
          variant="ghost"
          icon={<Sparkles />}
          onClick={() => askAssistantToFix(errors.length > 0 ? errors : diagnostics)}
        >
          {`Ask the assistant to fix ${toFix}`}
        </Button>
      </div>
      <ul role="list" className="min-h-0 flex-1 overflow-y-auto p-1.5">
        {[...errors, ...warnings].map((problem) => (
          <ProblemRow key={problem.id} problem={problem} onSelectClip={onSelectClip} />
        ))}
      </ul>
    </div>
  );
}

/**
 * One diagnostic as a row. The Fix button lies over the row's right edge as a sibling of the large
 * button, since HTML doesn't allow a button inside a button; the right padding keeps the text
 * clear of it.
 */
function ProblemRow({
  problem,
  onSelectClip,
}: { problem: Diagnostic } & Pick<ProblemsPanelProps, "onSelectClip">) {
  const { severity, source, message, file, line, column, clipId, frame, lineText } = problem;
  // Each part needs the one before it: "a.tsx", 3 and 5 give "a.tsx:3:5", but without a line the
  // column is dropped too, as it would read like a line number.
  const place = [file, file && line, file && line && column].filter(Boolean).join(":");
  const isError = severity === "error";
  // A row without a clip is disabled, which is what makes the clipId assertion in its click
  // handler hold.
  return (
    <li className="group relative rounded-md hover:bg-hover">
      <button
        type="button"
        disabled={!clipId}
        onClick={() => onSelectClip(clipId!, frame)}
        className="flex w-full items-start gap-2.5 rounded-md py-2 pr-20 pl-2.5 text-left"
      >
        {isError ? (
          <CircleAlert size={15} aria-label="Error" className="mt-0.5 shrink-0 text-danger-ink" />
        ) : (
          <TriangleAlert size={15} aria-label="Warning" className="mt-0.5 shrink-0 text-warning-ink" />
        )}
        <span className="min-w-0 flex-1">
          <span className="block text-sm break-words select-text">{message}</span>
          <span className={classes(monoClass, "mt-0.5 flex flex-wrap gap-x-3 text-2xs text-muted")}>
            <span className="font-sans">{SOURCE_LABEL[source]}</span>
            {place && <span>{place}</span>}
            {clipId && <span>{`clip ${clipId}`}</span>}
            {frame !== undefined && <span>{`frame ${frame}`}</span>}
          </span>
          {lineText && (
            <code className="mt-1.5 block truncate rounded-sm bg-sunken px-2 py-1 font-mono text-2xs">
              {lineText}
            </code>
          )}
        </span>
      </button>
      <Button
        size="sm"
        icon={<Sparkles />}
        onClick={() => askAssistantToFix([problem])}
        className="absolute top-1.5 right-1.5 opacity-unhovered group-hover:opacity-100 focus-visible:opacity-100"
      >
        Fix
      </Button>
    </li>
  );
}
