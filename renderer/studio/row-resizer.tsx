import { useRef, type KeyboardEvent } from "react";
import { Tooltip } from "../shell/kit/index.ts";

/** How far an arrow key moves the divider, in pixels. */
const KEY_STEP = 16;

export interface RowResizerProps {
  /** The accessible name. */
  label: string;
  /** Of the row that it belongs to, in pixels. */
  height: number;
  min: number;
  max: number;
  defaultHeight: number;
  /** Where the row grows to: "up" when it lies below the divider. */
  grows: "up" | "down";
  /** The wanted height, which may lie beyond the limits; `done` is false while the divider moves. */
  onResize: (height: number, done: boolean) => void;
}

/** A divider between two rows: dragged, moved with the arrow keys, or reset by a double-click. */
export function RowResizer({ label, height, min, max, defaultHeight, grows, onResize }: RowResizerProps) {
  const drag = useRef<{ y: number; height: number; last: number }>(null);
  const downwards = grows === "up" ? -1 : 1;

  const onKeyDown = (event: KeyboardEvent) => {
    const heights: Record<string, number> = {
      ArrowUp: height - KEY_STEP * downwards,
      ArrowDown: height + KEY_STEP * downwards,
      Home: min,
      End: max,
    };
    const wanted = heights[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    onResize(wanted, true);
  };
  const stop = () => {
    const { current } = drag;
    drag.current = null;
    if (current && current.last !== current.height) onResize(current.last, true);
  };
  return (
    <Tooltip content="Drag to resize. Double-click to reset.">
      <div
        role="separator"
        tabIndex={0}
        aria-label={label}
        aria-orientation="horizontal"
        aria-valuenow={Math.round(height)}
        aria-valuemin={Math.round(min)}
        aria-valuemax={Math.round(max)}
        onKeyDown={onKeyDown}
        onDoubleClick={() => onResize(defaultHeight, true)}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          drag.current = { y: event.clientY, height, last: height };
        }}
        onPointerMove={(event) => {
          const { current } = drag;
          if (!current) return;
          current.last = current.height + downwards * (event.clientY - current.y);
          onResize(current.last, false);
        }}
        onPointerUp={stop}
        onLostPointerCapture={stop}
        className="relative z-10 h-px shrink-0 cursor-row-resize touch-none bg-line transition-colors outline-offset-0! before:absolute before:inset-x-0 before:-top-1 before:h-2.25 hover:bg-accent-line focus-visible:z-30 focus-visible:bg-accent-ink active:bg-accent"
      />
    </Tooltip>
  );
}
