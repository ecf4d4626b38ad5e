import { Fragment, useEffect, useRef, type ClipboardEvent, type KeyboardEvent } from "react";
import { flushSync } from "react-dom";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { classes } from "../../kit/index.ts";

export interface OtpInputProps {
  length?: number;
  /** The digits so far, without gaps. */
  value: string;
  onChange: (value: string) => void;
  /** Called with the whole code, also again on Enter. */
  onComplete: (value: string) => void;
  disabled?: boolean;
  invalid?: boolean;
  autoFocus?: boolean;
  label?: string;
}

const digitsOf = (text: string) => text.replace(/\D/g, "");

/** A one-time code, a box for each digit. A whole code may arrive in any of them, typed, pasted or filled in. */
export function OtpInput({
  length = 6,
  value,
  onChange,
  onComplete,
  disabled = false,
  invalid = false,
  autoFocus,
  label = "Verification code",
}: OtpInputProps) {
  const group = useRef<HTMLDivElement>(null);
  const last = length - 1;

  const focus = (index: number) => {
    const box = group.current?.querySelectorAll("input")[clamp(index, 0, last)];
    box?.focus();
    box?.select();
  };
  useEffect(() => {
    if (invalid && !disabled) group.current?.querySelector("input")?.focus();
  }, [invalid, disabled]);

  /** Takes the digits of a text as the new value, and goes to a box that can be filled next. */
  const commit = (text: string, wanted: number) => {
    const digits = digitsOf(text).slice(0, length);
    const target = Math.min(wanted, digits.length, last);
    if (digits === value) return focus(target);
    // A box can be selected only once it shows its digit.
    flushSync(() => onChange(digits));
    focus(target);
    if (digits.length === length) onComplete(digits);
  };

  const insert = (index: number, digits: string) => {
    if (digits === "") return;
    if (digits.length >= length) return commit(digits.slice(0, length), last);
    const start = Math.min(index, value.length);
    const end = start + digits.length;
    commit(value.slice(0, start) + digits + value.slice(end), end);
  };

  const onInput = (index: number, text: string) => {
    const digits = digitsOf(text);
    const held = value[index];
    // A key pressed in a full box adds to its digit; what was meant is to replace it.
    const replaces = held !== undefined && digits.length === 2 && digits.includes(held);
    insert(index, replaces ? digits.replace(held, "") : digits);
  };

  const onKeyDown = (index: number, event: KeyboardEvent) => {
    const without = value.slice(0, index) + value.slice(index + 1);
    const isFull = index < value.length;
    const actions: Record<string, () => void> = {
      Backspace: () => {
        if (isFull) commit(without, index);
        else if (index > 0) commit(value.slice(0, index - 1), index - 1);
      },
      Delete: () => isFull && commit(without, index),
      ArrowLeft: () => focus(index - 1),
      ArrowRight: () => focus(Math.min(index + 1, value.length)),
      Home: () => focus(0),
      End: () => focus(value.length),
    };
    const action = actions[event.key];
    if (event.key === "Enter") {
      if (value.length === length) onComplete(value);
    } else if (action) {
      event.preventDefault();
      action();
    } else if (/^\D$/u.test(event.key) && !event.ctrlKey && !event.metaKey) event.preventDefault();
  };

  const onPaste = (index: number, event: ClipboardEvent) => {
    event.preventDefault();
    insert(index, digitsOf(event.clipboardData.getData("text")));
  };

  return (
    <div ref={group} role="group" aria-label={label} className="flex items-center gap-1.5">
      {Array.from({ length }, (_, index) => (
        <Fragment key={index}>
          {index === Math.ceil(length / 2) && (
            <span className="h-0.5 w-2 shrink-0 rounded-full bg-line-strong" />
          )}
          <input
            aria-label={`Digit ${index + 1} of ${length}`}
            aria-invalid={invalid || undefined}
            inputMode="numeric"
            autoComplete={index === 0 ? "one-time-code" : "off"}
            autoCorrect="off"
            spellCheck={false}
            autoFocus={autoFocus && index === 0}
            value={value[index] ?? ""}
            disabled={disabled}
            onChange={(event) => onInput(index, event.target.value)}
            onKeyDown={(event) => onKeyDown(index, event)}
            onPaste={(event) => onPaste(index, event)}
            onFocus={(event) => (index > value.length ? focus(value.length) : event.target.select())}
            onMouseUp={(event) => {
              event.preventDefault();
              event.currentTarget.select();
            }}
            className={classes(
              "h-12 w-full min-w-0 rounded-md border bg-field text-center font-mono text-lg text-ink outline-none transition-colors focus:border-accent focus:ring-3 focus:ring-accent-ring disabled:opacity-50",
              invalid ? "border-danger" : value[index] ? "border-faint" : "border-line-strong",
            )}
          />
        </Fragment>
      ))}
    </div>
  );
}
