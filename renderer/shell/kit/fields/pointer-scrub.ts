import { useEffect, useEffectEvent, useRef, useState, type PointerEvent } from "react";
import { flushSync } from "react-dom";

/** How far, in pixels, the pointer strays before a press becomes a drag. */
const DRAG_THRESHOLD = 3;

export interface ScrubMove {
  /** The pointer's own movement since the last event, in pixels. */
  dx: number;
  dy: number;
  shift: boolean;
}

export interface PointerScrubOptions {
  disabled?: boolean;
  /** Then a finger that goes up or down scrolls. */
  isSideways?: boolean;
  onStart: () => void;
  onMove: (move: ScrubMove) => void;
  /** Without a drag, it was a click. */
  onEnd: (dragged: boolean) => void;
}

interface Press {
  x: number;
  y: number;
  dragging: boolean;
  lock: "none" | "wanted" | "held";
}

/**
 * Turns a value by dragging. Meanwhile the pointer hides, and no edge of the screen stops it: there it is locked,
 * and not before, because the browser puts a banner over the window whenever a page locks the pointer.
 */
export function usePointerScrub<Target extends HTMLElement>(options: PointerScrubOptions) {
  const ref = useRef<Target>(null);
  const press = useRef<Press>(null);
  const [active, setActive] = useState(false);

  const end = () => {
    const ended = press.current;
    if (!ended) return;
    press.current = null;
    setActive(false);
    if (ref.current) release(ref.current);
    options.onEnd(ended.dragging);
  };

  const lockChanged = useEffectEvent(() => {
    const locked = ref.current !== null && document.pointerLockElement === ref.current;
    // The lock can come after the drag is over.
    if (locked && !press.current) document.exitPointerLock();
    else if (locked) press.current!.lock = "held";
    else if (press.current?.lock === "held") flushSync(end);
  });
  useEffect(() => {
    const element = ref.current;
    const listener = () => lockChanged();
    document.addEventListener("pointerlockchange", listener);
    return () => {
      document.removeEventListener("pointerlockchange", listener);
      if (element) release(element);
    };
  }, []);

  const escape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation(); // the dialog around it stays
    flushSync(end);
  });
  useEffect(() => {
    if (!active) return;
    const listener = (event: KeyboardEvent) => escape(event);
    addEventListener("keydown", listener, true);
    return () => removeEventListener("keydown", listener, true);
  }, [active]);

  const handlers = {
    onPointerDown: (event: PointerEvent<Target>) => {
      if (event.button !== 0 || options.disabled || press.current) return;
      ref.current?.setPointerCapture(event.pointerId);
      press.current = { x: event.clientX, y: event.clientY, dragging: false, lock: "none" };
    },
    onPointerMove: (event: PointerEvent<Target>) => {
      const now = press.current;
      if (!now || !ref.current) return;
      if (!now.dragging) {
        const [across, down] = [Math.abs(event.clientX - now.x), Math.abs(event.clientY - now.y)];
        if (Math.hypot(across, down) < DRAG_THRESHOLD) return;
        if (options.isSideways && event.pointerType === "touch" && down > across) {
          press.current = null;
          return;
        }
        now.dragging = true;
        ref.current.style.cursor = "none";
        setActive(true);
        options.onStart();
      }
      if (now.lock === "none" && isAtScreenEdge(event)) lock(ref.current, now);
      const move = { dx: event.movementX, dy: event.movementY, shift: event.shiftKey };
      // Drawn at once, so that the next move starts from the value that this one led to.
      flushSync(() => options.onMove(move));
    },
    onPointerUp: end,
    onPointerCancel: end,
    // Locking the pointer ends its capture, which is no reason to stop.
    onLostPointerCapture: () => {
      if (press.current?.lock === "none") end();
    },
  };
  return { ref, active, handlers };
}

/** Pointer positions are counted from the first screen, wherever the window is. */
function isAtScreenEdge({ screenX, screenY }: PointerEvent): boolean {
  const { availLeft, availTop, availWidth, availHeight } = screen as Screen &
    Record<"availLeft" | "availTop", number>;
  const [x, y] = [screenX - availLeft, screenY - availTop];
  return x <= 0 || y <= 0 || x >= availWidth - 1 || y >= availHeight - 1;
}

async function lock(element: HTMLElement, press: Press) {
  press.lock = "wanted";
  try {
    await element.requestPointerLock();
  } catch {
    press.lock = "none"; // the drag goes on as far as the screen does
  }
}

function release(element: HTMLElement) {
  element.style.cursor = "";
  if (document.pointerLockElement === element) document.exitPointerLock();
}
