import { Check, Minus } from "lucide-react";
import { Checkbox as CheckControl, RadioGroup as Group } from "radix-ui";
import { createContext, use, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { INPUT_LIKE } from "../dom/events.ts";

/** Called for every click on an option; the library's group is silent about the chosen one. */
const Again = createContext<(value: string) => void>(() => {});

export interface ChoicesProps<Value extends string> {
  /** The accessible name of the group. */
  label: string;
  value: Value | undefined;
  onChange: (value: Value) => void;
  disabled?: boolean;
  className?: string;
  /** Its `Choice`s, in whatever layout. */
  children: ReactNode;
}

/** One of several, each of them a card or tile. A click on the chosen one reports it again. */
export function Choices<Value extends string>({
  label,
  value,
  onChange,
  disabled,
  className,
  children,
}: ChoicesProps<Value>) {
  return (
    <Group.Root
      aria-label={label}
      value={value ?? ""}
      onValueChange={(chosen) => onChange(chosen as Value)}
      disabled={disabled}
      className={className}
    >
      <Again value={(again) => again === value && onChange(value)}>{children}</Again>
    </Group.Root>
  );
}

export interface ChoiceProps {
  value: string;
  /** The accessible name, where the content is no good one. */
  label?: string;
  disabled?: boolean;
  /** Not an answer but a way to one, such as "Custom". */
  dashed?: boolean;
  className?: string;
  children: ReactNode;
}

export function Choice({ value, label, disabled, dashed, className, children }: ChoiceProps) {
  const choseAgain = use(Again);
  return (
    <Group.Item
      value={value}
      onClick={() => choseAgain(value)}
      aria-label={label}
      disabled={disabled}
      className={classes(
        "rounded-lg border border-line-strong bg-raised text-left text-ink transition-colors select-none hover:border-faint disabled:opacity-45 aria-checked:border-accent aria-checked:bg-accent-soft",
        dashed && "border-dashed aria-checked:border-solid",
        className,
      )}
    >
      {children}
    </Group.Item>
  );
}

export interface CheckboxProps {
  /** The accessible name. */
  label: string;
  /** "mixed" when it stands for several that differ. */
  checked: boolean | "mixed";
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  autoFocus?: boolean;
  /** Shown after the box; a click on it counts too. */
  children?: ReactNode;
}

export function Checkbox({ label, checked, onChange, disabled, autoFocus, children }: CheckboxProps) {
  const box = (
    <CheckControl.Root
      {...INPUT_LIKE}
      aria-label={label}
      checked={checked === "mixed" ? "indeterminate" : checked}
      onCheckedChange={(now) => onChange(now === true)}
      disabled={disabled}
      autoFocus={autoFocus}
      className="grid size-4 shrink-0 place-items-center rounded-xs border border-line-strong bg-field text-on-accent transition-colors hover:border-faint disabled:opacity-45 data-[state=checked]:border-accent data-[state=checked]:bg-accent data-[state=indeterminate]:border-accent data-[state=indeterminate]:bg-accent"
    >
      <CheckControl.Indicator>
        {checked === "mixed" ? <Minus size={12} strokeWidth={3} /> : <Check size={12} strokeWidth={3} />}
      </CheckControl.Indicator>
    </CheckControl.Root>
  );
  if (!children) return box;
  return (
    <label className="flex items-start gap-2.5 text-base [&>button]:mt-0.5">
      {box}
      <span>{children}</span>
    </label>
  );
}
