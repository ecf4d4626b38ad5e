import { Tooltip as Control } from "radix-ui";
import { useEffect, useRef, useState, type ReactElement, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { OWN_EVENTS } from "../dom/events.ts";

/** How long the pointer rests before a tooltip shows. */
const DELAY_MS = 400;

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
  const change = (wanted: boolean) => setOpen(wanted && !!trigger.current?.matches(":hover, :focus-visible"));
  const isShown = open && !held && !!content;
  // The control closes only a tooltip that shows. Another would appear, wherever the pointer is, once it has content.
  const leave = isShown ? undefined : () => setOpen(false);
  return (
    <Control.Root open={isShown} onOpenChange={change}>
      <Control.Trigger
        asChild
        ref={trigger}
        onPointerDown={stays ? keepOpen : undefined}
        onClick={stays ? keepOpen : undefined}
        onPointerLeave={leave}
        onBlur={leave}
      >
        {children}
      </Control.Trigger>
      <Tip side={side} align={align} stays={stays} mono={mono} content={content} />
    </Control.Root>
  );
}

/**
 * The tooltip of one among very many elements, which can't each have their own. It is drawn inside the one that the
 * pointer is on, and goes at the first press.
 */
export function HoverTooltip({ content }: Pick<TooltipProps, "content">) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [pointerX, setPointerX] = useState<number | null>(null);
  useEffect(() => {
    const ended = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const onMove = ({ clientX, buttons }: PointerEvent) => {
      clearTimeout(timer);
      const show = () =>
        setPointerX((shown) => shown ?? clientX - anchor.current!.getBoundingClientRect().left);
      if (!buttons) timer = setTimeout(show, DELAY_MS);
    };
    const end = () => {
      ended.abort();
      clearTimeout(timer);
      setPointerX(null);
    };
    const options = { capture: true, passive: true, signal: ended.signal };
    addEventListener("pointermove", onMove, options);
    for (const name of ["pointerdown", "wheel"]) addEventListener(name, end, options);
    return end;
  }, []);
  return (
    <Control.Root open={pointerX !== null}>
      <Control.Trigger asChild ref={anchor}>
        <span className="absolute inset-y-0" style={{ left: pointerX ?? 0 }} />
      </Control.Trigger>
      <Tip content={content} />
    </Control.Root>
  );
}

const Tip = ({ content, side, align, stays, mono }: Omit<TooltipProps, "held" | "children">) => (
  <Control.Portal>
    <Control.Content
      {...OWN_EVENTS}
      // The control itself lies outside of it, too.
      onPointerDownOutside={stays ? keepOpen : undefined}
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
);

const keepOpen = (event: Pick<Event, "preventDefault">) => event.preventDefault();

/** Every page has one around its screens: tooltips share their delay. */
export const TooltipProvider = ({ children }: { children: ReactNode }) => (
  <Control.Provider delayDuration={DELAY_MS} skipDelayDuration={200}>
    {children}
  </Control.Provider>
);
