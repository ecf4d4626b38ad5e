import { Tooltip as Control } from "radix-ui";
import { useRef, useState, type ReactElement, type ReactNode, type SyntheticEvent } from "react";
import { classes } from "./classes.ts";
import { OWN_EVENTS } from "./events.ts";

export interface TooltipProps {
  /** Without any, there is no tooltip. It may come and go: the control stays the same element. */
  content: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  /** Kept shut while something else tells more, such as a drag. */
  held?: boolean;
  /** Stays open when the control is pressed, to say what came of it. */
  stays?: boolean;
  /** Shows figures and paths in even widths. */
  mono?: boolean;
  /** One element that takes a ref and events. */
  children: ReactElement;
}

/** Says what a control is or does, a moment after the pointer rests on it or the keyboard reaches it. */
export function Tooltip({ content, side = "top", align, held, stays, mono, children }: TooltipProps) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  // A menu that closes gives the focus back to its button, which is no reason to explain the button again.
  const change = (wanted: boolean) => setOpen(wanted && trigger.current!.matches(":hover, :focus-visible"));
  return (
    <Control.Root open={open && !held && !!content} onOpenChange={change}>
      <Control.Trigger
        asChild
        ref={trigger}
        onPointerDown={stays ? keepOpen : undefined}
        onClick={stays ? keepOpen : undefined}
      >
        {children}
      </Control.Trigger>
      <Control.Portal>
        <Control.Content
          {...OWN_EVENTS}
          side={side}
          align={align}
          sideOffset={6}
          collisionPadding={8}
          className={classes(
            "kit-rise pointer-events-none z-50 max-w-80 rounded-sm bg-tip px-2 py-1 text-xs break-words whitespace-pre-line text-on-tip",
            mono && "font-mono text-2xs",
          )}
        >
          {content}
        </Control.Content>
      </Control.Portal>
    </Control.Root>
  );
}

const keepOpen = (event: SyntheticEvent) => event.preventDefault();

/** Every page has one around its screens: tooltips share their delay. */
export const TooltipProvider = ({ children }: { children: ReactNode }) => (
  <Control.Provider delayDuration={400} skipDelayDuration={200}>
    {children}
  </Control.Provider>
);
