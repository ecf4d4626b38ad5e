import { Popover as Control } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { ABOVE_SCREEN, OWN_EVENTS } from "../dom/events.ts";

export interface PopoverProps {
  /** The button that opens it: one element that takes a ref and events. */
  trigger: ReactElement;
  /** Its accessible name. */
  label: string;
  align?: "start" | "center" | "end";
  side?: "top" | "right" | "bottom" | "left";
  /** In pixels. */
  width?: number;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** The content brings its own space. */
  flush?: boolean;
  children: ReactNode;
}

export function Popover({
  trigger,
  label,
  align = "start",
  side = "bottom",
  width = 288,
  flush,
  children,
  ...state
}: PopoverProps) {
  return (
    <Control.Root {...state}>
      <Control.Trigger asChild>{trigger}</Control.Trigger>
      <Control.Portal>
        <Control.Content
          {...OWN_EVENTS}
          {...ABOVE_SCREEN}
          aria-label={label}
          align={align}
          side={side}
          sideOffset={6}
          collisionPadding={8}
          style={{ width }}
          className={classes(
            "kit-rise z-50 max-h-(--radix-popover-content-available-height) overflow-y-auto rounded-lg bg-raised text-sm text-ink shadow-menu outline-none",
            !flush && "p-3",
          )}
        >
          {children}
        </Control.Content>
      </Control.Portal>
    </Control.Root>
  );
}
