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
  onStart: () => void;
  onMove: (move: ScrubMove) => void;
  /** Without a drag, it was a click. */
  onEnd: (dragged: boolean) => void;
}

/**
 * Turns a value by dragging. The pointer is locked while that goes on: it hides, and no edge of the screen stops it.
 * Where it can't be locked, it is only captured.
 */
export function usePointerScrub<Target extends HTMLElement>(options: PointerScrubOptions) {
  const ref = useRef<Target>(null);
  const press = useRef<{ x: number; y: number; dragging: boolean; lock: "none" | "wanted" | "held" }>(null);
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

  const handlers = {
    onPointerDown: (event: PointerEvent<Target>) => {
      if (event.button !== 0 || options.disabled || press.current) return;
      ref.current?.setPointerCapture(event.pointerId);
      press.current = { x: event.clientX, y: event.clientY, dragging: false, lock: "none" };
    },
    onPointerMove: (event: PointerEvent<Target>) => {
      const now = press.current;
      if (!now) return;
      if (!now.dragging) {
        if (Math.hypot(event.clientX - now.x, event.clientY - now.y) < DRAG_THRESHOLD) return;
        now.dragging = true;
        now.lock = "wanted";
        setActive(true);
        options.onStart();
        lock(ref.current!).catch(() => {
          if (now.lock === "wanted") now.lock = "none";
        });
      }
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

const lock = async (element: HTMLElement) => element.requestPointerLock();

function release(element: HTMLElement) {
  if (document.pointerLockElement === element) document.exitPointerLock();
}
