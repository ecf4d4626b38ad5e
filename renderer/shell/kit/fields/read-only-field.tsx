import { Check, Copy } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton } from "../controls/button.tsx";
import { classes } from "../dom/classes.ts";
import { Tooltip } from "../overlays/tooltip.tsx";
import { monoClass } from "./look.ts";

export interface ReadOnlyFieldProps {
  value: string;
  /** Adds a button that copies the value. */
  copy?: boolean;
  mono?: boolean;
  /** Where it doesn't fit, a path loses its beginning: the file's name says more. */
  path?: boolean;
}

export const ReadOnlyField = ({ value, copy, mono = true, path }: ReadOnlyFieldProps) => (
  <div className="flex h-6 w-full min-w-0 items-center gap-1">
    <Tooltip content={value} mono={mono}>
      <span
        dir={path ? "rtl" : undefined}
        className={classes(
          "min-w-0 flex-1 truncate text-left text-xs text-ink select-text",
          mono && monoClass,
        )}
      >
        <bdi dir="ltr">{value}</bdi>
      </span>
    </Tooltip>
    {copy && <CopyButton text={value} />}
  </div>
);

export interface CopyButtonProps {
  text: string;
  /** The accessible name. */
  label?: string;
  /** Until it has copied; the label, unless another is given. */
  tooltip?: string;
  /** How long a copy is confirmed, in milliseconds. */
  confirmMs?: number;
}

/** Copies a text and says so for a moment. */
export function CopyButton({ text, label = "Copy", tooltip = label, confirmMs = 1200 }: CopyButtonProps) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const copyText = async () => {
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      return; // nothing was copied, so nothing is confirmed
    }
    if (timer.current !== undefined) return;
    setCopied(true);
    timer.current = setTimeout(() => {
      timer.current = undefined;
      setCopied(false);
    }, confirmMs);
  };
  return (
    <IconButton
      label={label}
      tooltip={copied ? "Copied" : tooltip}
      tooltipStays
      size="sm"
      icon={copied ? <Check className="text-success-ink" /> : <Copy />}
      onClick={copyText}
      className="text-muted"
    />
  );
}
