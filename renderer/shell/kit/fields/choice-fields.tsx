import { RadioGroup, Switch as Control } from "radix-ui";
import { useId, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { INPUT_LIKE } from "../dom/events.ts";
import { Tooltip } from "../overlays/tooltip.tsx";

export interface ToggleFieldProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** The accessible name. */
  label: string;
  /** Writes "On" or "Off" after the switch. */
  showState?: boolean;
}

export function ToggleField({ checked, onChange, disabled, label, showState = true }: ToggleFieldProps) {
  const id = useId();
  return (
    <span className="inline-flex items-center gap-2 has-disabled:opacity-50">
      <Control.Root
        {...INPUT_LIKE}
        id={id}
        aria-label={label}
        checked={checked}
        onCheckedChange={onChange}
        disabled={disabled}
        className="flex h-4.5 w-8 shrink-0 items-center rounded-full bg-line-strong p-0.5 transition-colors hover:not-disabled:not-data-[state=checked]:bg-faint data-[state=checked]:bg-accent"
      >
        <Control.Thumb className="block size-3.5 rounded-full bg-grip shadow-low transition-transform duration-140 data-[state=checked]:translate-x-3.5" />
      </Control.Root>
      {showState && (
        <label htmlFor={id} className="text-xs text-muted">
          {checked ? "On" : "Off"}
        </label>
      )}
    </span>
  );
}

export interface SegmentedFieldProps<Value extends string> {
  value: Value | undefined;
  options: readonly { value: Value; label: ReactNode; title?: string }[];
  /** Called for a click on the chosen option, too. */
  onChange: (value: Value) => void;
  /** The accessible name. */
  label: string;
  disabled?: boolean;
  size?: "sm" | "md";
}

/** Room beside the words, which gives way before they do. */
const ITEM_SPACE =
  "before:shrink-1000 before:w-(--space) before:content-[''] after:shrink-1000 after:w-(--space) after:content-['']";

export function SegmentedField<Value extends string>({
  value,
  options,
  onChange,
  label,
  disabled,
  size = "sm",
}: SegmentedFieldProps<Value>) {
  return (
    <RadioGroup.Root
      aria-label={label}
      value={value ?? ""}
      onValueChange={(chosen) => onChange(chosen as Value)}
      disabled={disabled}
      orientation="horizontal"
      className="inline-grid max-w-full auto-cols-[minmax(0,1fr)] grid-flow-col gap-0.5 rounded-md bg-press p-0.5"
    >
      {options.map((option) => (
        <Tooltip key={option.value} content={option.title}>
          <RadioGroup.Item
            value={option.value}
            onClick={() => option.value === value && onChange(value)}
            className={classes(
              ITEM_SPACE,
              "flex min-w-0 items-center justify-center rounded-sm font-medium text-muted transition-colors select-none not-disabled:hover:text-ink disabled:opacity-50 aria-checked:bg-raised dark:aria-checked:bg-line-strong aria-checked:text-ink aria-checked:shadow-low",
              size === "sm" ? "h-5 text-2xs [--space:8px]" : "h-7 text-xs [--space:12px]",
            )}
          >
            <span className="truncate">{option.label}</span>
          </RadioGroup.Item>
        </Tooltip>
      ))}
    </RadioGroup.Root>
  );
}
