import { Check } from "lucide-react";
import { useEffect, useState, type CSSProperties, type ReactNode } from "react";
import { fieldsOf } from "../../../src/shared/base/objects.ts";
import { classes, Spinner } from "../../shell/kit/index.ts";
import { textOf } from "../conversation/messages.ts";

export type Status = "running" | "done" | "failed" | "denied";

const MARKS = {
  done: { label: "Done", look: "bg-accent text-on-accent" },
  failed: { label: "Failed", look: "bg-danger text-on-accent" },
  denied: { label: "Declined", look: "bg-press text-muted" },
};

/** What every line of activity begins with. */
export function StatusMark({ status }: { status: Status }) {
  if (status === "running") return <Spinner size={14} />;
  const { label, look } = MARKS[status];
  return (
    <span
      role="img"
      aria-label={label}
      className={classes("grid size-3.5 shrink-0 place-items-center rounded-full", look)}
    >
      {status === "failed" ? (
        <span className="text-[10px] leading-none font-semibold">!</span>
      ) : (
        <Check size={9} strokeWidth={3.5} />
      )}
    </span>
  );
}

export const LINE = "flex min-h-5 max-w-full min-w-0 items-center gap-2 text-sm text-muted";

export const StatusLine = ({ status, children }: { status: Status; children: ReactNode }) => (
  <div className={LINE}>
    <StatusMark status={status} />
    <span className="truncate">{children}</span>
  </div>
);

/** Why the line above it failed. */
export const FailureText = ({ text }: { text: string }) =>
  text && (
    <p title={text} className="ml-5.5 line-clamp-2 text-xs wrap-anywhere text-danger-ink select-text">
      {text}
    </p>
  );

export const STOPPED_TEXT = "Stopped before it finished.";

export const Shimmer = ({ seconds = 2, children }: { seconds?: number; children: string }) => (
  <span style={{ "--sweep": `${seconds}s` } as CSSProperties} className="chat-shimmer self-start text-sm">
    {children}
  </span>
);

/** A stretch of reasoning. How long it took is known only to a line that has seen it happen. */
export function ThinkingLine({ thinking }: { thinking: boolean }) {
  const [seconds, setSeconds] = useState<number | null>(null);
  useEffect(() => {
    if (!thinking) return;
    const start = Date.now();
    return () => setSeconds(Math.max(1, Math.round((Date.now() - start) / 1000)));
  }, [thinking]);

  return thinking ? (
    <StatusLine status="running">
      <Shimmer seconds={1.5}>Thinking</Shimmer>
    </StatusLine>
  ) : (
    <StatusLine status="done">
      Thought
      {seconds !== null && (
        <>
          {" for "}
          <span className="font-mono text-xs">{seconds}</span>s
        </>
      )}
    </StatusLine>
  );
}

export function ProcedureLine({ data }: { data: unknown }) {
  const { titles } = fieldsOf(data);
  const named = Array.isArray(titles) ? titles.filter(textOf) : [];
  return (
    named.length > 0 && (
      <StatusLine status="done">
        {named.length === 1 ? "Following procedure " : "Following procedures "}
        <em className="font-medium text-ink not-italic">{named.join(", ")}</em>
      </StatusLine>
    )
  );
}

/** Ends a reply that reached the limit of its steps or its length. */
export const CutOffLine = () => (
  <p className="text-sm text-muted">
    The assistant reached the limit for one reply before it was finished. Write “Go on” to continue.
  </p>
);
