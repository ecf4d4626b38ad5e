import { useEffect, useEffectEvent, type DOMAttributes, type RefObject, type SyntheticEvent } from "react";

/**
 * React hands the events of a dialog or menu on to the view that declares it, although it lies above that view:
 * a click on "Cancel" would select the card behind. This ends them for React only. The browser's own event goes on,
 * because whatever closes on a press elsewhere listens at the document.
 */
const endHere = (event: SyntheticEvent) => {
  event.isPropagationStopped = () => true;
};

const POINTER = ["onPointerDown", "onPointerMove", "onPointerUp", "onPointerOver", "onPointerOut"] as const;
const MOUSE = [
  "onClick",
  "onAuxClick",
  "onDoubleClick",
  "onContextMenu",
  "onMouseDown",
  "onMouseUp",
] as const;
const HOVER = ["onMouseMove", "onMouseOver", "onMouseOut", "onWheel"] as const;
const KEYS = ["onKeyDown", "onKeyUp", "onInput", "onChange", "onSubmit", "onFocus", "onBlur"] as const;
const DATA = ["onCopy", "onCut", "onPaste", "onDragStart", "onDrag", "onDragEnd"] as const;
const DROP = ["onDragEnter", "onDragOver", "onDragLeave", "onDrop"] as const;

/** For the outermost element of whatever lies above its view. */
export const OWN_EVENTS: DOMAttributes<HTMLElement> = {
  ...Object.fromEntries([POINTER, MOUSE, HOVER, KEYS, DATA, DROP].flat().map((name) => [name, endHere])),
};

/** Marks what answers keys like an input element, but isn't one. */
export const INPUT_LIKE = { "data-input-like": "" };
/** Marks what lies above the screen: keys pressed there don't mean the screen. */
export const ABOVE_SCREEN = { "data-above-screen": "" };

const FIELDS = "input, textarea, select, [contenteditable]:not([contenteditable=false]), [data-input-like]";

interface Aimed {
  target: EventTarget | null;
}
const isWithin = ({ target }: Aimed, selector: string) =>
  target instanceof Element && target.closest(selector) !== null;

/** Whether a key was pressed in a text, on a slider, a switch or anything else that answers keys with a value. */
export const isInField = (event: Aimed) => isWithin(event, FIELDS);

/**
 * Whether a key belongs to where it was pressed, so that a screen's shortcuts leave it alone: in a field, anywhere
 * in an open dialog, menu or popover, and where a control has used it, as a group of options does with the arrows.
 * An open dialog also has the keys while nothing has the focus, as after its focused control was disabled.
 */
export const isTyping = (event: Aimed & { defaultPrevented: boolean }) =>
  event.defaultPrevented ||
  isWithin(event, `${FIELDS}, [data-above-screen], body:has(> .kit-dialog[data-state=open])`);

/** React's own wheel listeners can't stop the page from scrolling; this one can, through `preventDefault`. */
export function useWheel(
  ref: RefObject<Element | null>,
  onWheel: (event: WheelEvent) => void,
  enabled = true,
) {
  const listener = useEffectEvent(onWheel);
  useEffect(() => {
    const element = ref.current;
    if (!element || !enabled) return;
    const listen = (event: Event) => listener(event as WheelEvent);
    element.addEventListener("wheel", listen, { passive: false });
    return () => element.removeEventListener("wheel", listen);
  }, [ref, enabled]);
}
