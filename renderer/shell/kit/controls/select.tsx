import { Check, ChevronDown, ChevronUp } from "lucide-react";
import { Select as Control } from "radix-ui";
import type { ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { ABOVE_SCREEN, INPUT_LIKE, OWN_EVENTS } from "../dom/events.ts";
import { leaveFocusAlone } from "../dom/focus.ts";

export interface SelectOption<Value extends string> {
  value: Value;
  label: ReactNode;
  icon?: ReactNode;
  /** Quiet text after the label. */
  detail?: ReactNode;
  disabled?: boolean;
}

export interface SelectProps<Value extends string> {
  /** The accessible name. */
  label: string;
  value: Value | undefined;
  options: readonly SelectOption<Value>[];
  onChange: (value: Value) => void;
  placeholder?: string;
  disabled?: boolean;
  /** 24, 32 or 40 px tall. */
  size?: "sm" | "md" | "lg";
  /** "ghost" has no frame until the pointer is over it. */
  variant?: "outline" | "ghost";
  className?: string;
}

const SIZES = { sm: "h-6 px-1.5 text-xs", md: "h-8 px-2.5 text-sm", lg: "h-10 px-3 text-base" };
const VARIANTS = {
  outline: "border-line-strong bg-field hover:border-faint",
  ghost: "border-transparent hover:bg-hover aria-expanded:bg-press",
};

/** Stands where a list goes on. */
const MORE = "grid h-5 place-items-center text-muted";

export function Select<Value extends string>({
  label,
  value,
  options,
  onChange,
  placeholder,
  disabled,
  size = "md",
  variant = "outline",
  className,
}: SelectProps<Value>) {
  return (
    <Control.Root
      value={value ?? ""}
      onValueChange={(chosen) => onChange(chosen as Value)}
      disabled={disabled}
    >
      <Control.Trigger
        {...INPUT_LIKE}
        aria-label={label}
        className={classes(
          "inline-flex min-w-0 items-center gap-2 rounded-md border text-ink transition-colors select-none disabled:opacity-45 data-placeholder:text-faint",
          SIZES[size],
          VARIANTS[variant],
          className,
        )}
      >
        <span className="min-w-0 flex-1 truncate text-left">
          <Control.Value placeholder={placeholder} />
        </span>
        <Control.Icon asChild>
          <ChevronDown size={14} className="shrink-0 text-muted" />
        </Control.Icon>
      </Control.Trigger>
      <Control.Portal>
        <Control.Content
          {...OWN_EVENTS}
          {...ABOVE_SCREEN}
          onCloseAutoFocus={leaveFocusAlone}
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          className="kit-rise z-50 max-h-(--radix-select-content-available-height) max-w-md min-w-(--radix-select-trigger-width) overflow-hidden rounded-lg bg-raised text-sm text-ink shadow-menu"
        >
          <Control.ScrollUpButton className={MORE}>
            <ChevronUp size={14} />
          </Control.ScrollUpButton>
          <Control.Viewport className="p-1">
            {options.map((option) => (
              <Control.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled}
                className="flex min-h-7 items-center gap-3 rounded-sm px-2 py-1 outline-none select-none data-disabled:opacity-45 data-highlighted:bg-hover"
              >
                <span className="min-w-0 flex-1">
                  <Control.ItemText>
                    <span className="inline-flex max-w-full items-center gap-2 align-middle">
                      {option.icon}
                      <span className="truncate">{option.label}</span>
                      {option.detail && <span className="text-xs text-muted">{option.detail}</span>}
                    </span>
                  </Control.ItemText>
                </span>
                <span className="w-4 shrink-0">
                  <Control.ItemIndicator>
                    <Check size={16} className="text-accent-ink" />
                  </Control.ItemIndicator>
                </span>
              </Control.Item>
            ))}
          </Control.Viewport>
          <Control.ScrollDownButton className={MORE}>
            <ChevronDown size={14} />
          </Control.ScrollDownButton>
        </Control.Content>
      </Control.Portal>
    </Control.Root>
  );
}
