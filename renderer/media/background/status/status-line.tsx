import { Check, CircleAlert, CirclePause, Cpu, Play, Square } from "lucide-react";
import type { ReactNode } from "react";
import type { BackgroundStatus } from "../../../../src/shared/media/background-jobs.ts";
import { api } from "../../../api.ts";
import { Badge, Button, classes, IconButton, Progress, Spinner, Tooltip } from "../../../shell/kit/index.ts";
import { percentOf } from "./jobs.ts";

/** So much of the bar is filled from the start, to show that it is one. */
const LEAST_FILL = 0.02;

export interface BackgroundStatusLineProps {
  status: BackgroundStatus | null;
  /** Shown without a status. */
  idleText?: string;
  /** Processes the footage again after a failure or a stop. */
  onRetry?: () => void;
  /** Leaves out the CPU mark and the stop button. */
  compact?: boolean;
}

/** How far the processing of one background has come, in one line. */
export function BackgroundStatusLine({
  status,
  idleText = "Not processed yet. It starts when you apply.",
  onRetry,
  compact,
}: BackgroundStatusLineProps) {
  switch (status?.state) {
    case undefined:
      return <Line text={idleText} className="text-muted" />;
    case "ready":
      return (
        <Line icon={<Check className="text-success-ink" />} text="Processed. Preview and export show it." />
      );
    case "error":
      return (
        <Line
          icon={<CircleAlert />}
          text={status.error || "Processing failed."}
          tooltip={status.error}
          className="text-danger-ink"
        >
          {onRetry && (
            <Button size="sm" onClick={onRetry}>
              Try again
            </Button>
          )}
        </Line>
      );
    case "cancelled":
      return (
        <Line
          icon={<CirclePause />}
          text={status.message ?? "Stopped. Finished parts are kept."}
          className="text-muted"
        >
          {onRetry && (
            <Button size="sm" icon={<Play />} onClick={onRetry}>
              Resume
            </Button>
          )}
        </Line>
      );
    default:
      return <Running status={status!} compact={compact} />;
  }
}

function Running({ status, compact }: { status: BackgroundStatus; compact: boolean | undefined }) {
  const { key, state, message, device, progress } = status;
  const text = state === "queued" ? "Waiting to process…" : message || "Processing…";
  return (
    <div className="flex min-w-0 flex-col gap-0.5">
      <Line icon={<Spinner size={14} />} text={text} tooltip={message}>
        {!compact && device === "cpu" && (
          <Tooltip content="No usable graphics processor, so this runs on the CPU and takes longer.">
            <span className="flex">
              <Badge>
                <Cpu size={12} />
                CPU
              </Badge>
            </span>
          </Tooltip>
        )}
        <span className="ml-auto text-muted tabular-nums">{percentOf(status)}%</span>
        {!compact && (
          <IconButton
            label="Stop processing"
            tooltip="Stop processing (finished parts are kept)"
            size="sm"
            icon={<Square className="scale-75 fill-current" />}
            onClick={() => void api.background.cancel(key).catch(() => {})}
          />
        )}
      </Line>
      <Progress label="Processing background" value={Math.max(LEAST_FILL, progress)} />
    </div>
  );
}

interface LineProps {
  icon?: ReactNode;
  text: string;
  tooltip?: string;
  className?: string;
  children?: ReactNode;
}

const Line = ({ icon, text, tooltip, className, children }: LineProps) => (
  <div
    className={classes(
      "flex h-6 min-w-0 items-center gap-2 text-xs [&>svg]:size-3.5 [&>svg]:shrink-0",
      className,
    )}
  >
    {icon}
    <Tooltip content={tooltip}>
      <span className="truncate">{text}</span>
    </Tooltip>
    {children}
  </div>
);
