import { CircleAlert } from "lucide-react";
import { useEffect, useRef } from "react";
import { Button } from "../../kit/index.ts";
import { describeOnboardingError } from "./errors.ts";

interface OnboardingErrorProps {
  id?: string;
  message: string;
  onRetry?: () => void;
  busy?: boolean;
}

/** Takes the keyboard whenever it has something new to say, so that "Try again" is one key away. */
export function OnboardingError({ id, message, onRetry, busy }: OnboardingErrorProps) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => box.current?.focus(), [message]);
  const { title, detail, retryable } = describeOnboardingError(message);
  return (
    <div
      ref={box}
      id={id}
      role="alert"
      tabIndex={-1}
      title={message}
      className="flex items-center gap-3 rounded-md bg-danger-soft px-3 py-2.5 text-sm outline-none"
    >
      <CircleAlert size={16} className="mt-0.5 shrink-0 self-start text-danger-ink" />
      <div className="min-w-0 flex-1 select-text">
        <p className="font-medium text-danger-ink">{title}</p>
        {detail && <p className="text-muted">{detail}</p>}
      </div>
      {retryable && onRetry && (
        <Button disabled={busy} onClick={onRetry}>
          Try again
        </Button>
      )}
    </div>
  );
}
