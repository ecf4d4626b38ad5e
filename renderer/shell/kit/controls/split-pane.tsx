import { useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";

/** How far an arrow key moves the divider, in pixels. */
const KEY_STEP = 16;

export interface SplitPaneProps {
  /** The accessible name of the divider, as "Resize assistant panel". */
  label: string;
  /** Keeps its width while the window changes; the rest takes what is left. Without one, the rest has it all. */
  pane: ReactNode;
  /** On which side of the rest it stands. */
  side?: "start" | "end";
  /** Widths in pixels. A window too narrow for both minimums takes the difference from the rest. */
  defaultWidth: number;
  min: number;
  max: number;
  restMin: number;
  /** Called with the width while the divider moves. */
  onResize?: (width: number) => void;
  /** The rest. */
  children: ReactNode;
}

/** Two panes beside each other with a divider that is dragged, moved with the arrow keys, or reset by a double-click. */
export function SplitPane({
  label,
  pane,
  side = "start",
  defaultWidth,
  min,
  max,
  restMin,
  onResize,
  children,
}: SplitPaneProps) {
  const [wanted, setWanted] = useState(defaultWidth);
  const box = useRef<HTMLDivElement>(null);
  const paneBox = useRef<HTMLDivElement>(null);
  const drag = useRef<{ x: number; width: number }>(null);
  const [dragging, setDragging] = useState(false);
  const outwards = side === "start" ? 1 : -1;

  /** What is really shown: a narrow window leaves less than was wanted. */
  const shownWidth = () => paneBox.current!.getBoundingClientRect().width;
  const resize = (width: number) => {
    const room = box.current!.clientWidth - restMin - 1;
    const allowed = Math.round(Math.max(min, Math.min(width, max, room)));
    setWanted(allowed);
    if (allowed !== wanted) onResize?.(allowed);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const direction = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (direction) resize(shownWidth() + direction * outwards * KEY_STEP);
    else if (event.key === "Home") resize(min);
    else if (event.key === "End") resize(max);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const stop = () => {
    drag.current = null;
    setDragging(false);
  };

  // The browser's own layout does the sharing, so nothing moves after the first drawing or lags behind the window.
  const parts = [
    pane && (
      <div
        key="pane"
        ref={paneBox}
        style={{ flex: `0 1 ${wanted}px`, minWidth: min }}
        className="flex min-h-0 flex-col"
      >
        {pane}
      </div>
    ),
    pane && (
      <div
        key="divider"
        role="separator"
        tabIndex={0}
        aria-label={label}
        aria-orientation="vertical"
        aria-valuemin={min}
        aria-valuemax={max}
        aria-valuenow={wanted}
        onKeyDown={onKeyDown}
        onDoubleClick={() => resize(defaultWidth)}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          drag.current = { x: event.clientX, width: shownWidth() };
          setDragging(true);
        }}
        onPointerMove={(event) => {
          if (drag.current) resize(drag.current.width + (event.clientX - drag.current.x) * outwards);
        }}
        onPointerUp={stop}
        onPointerCancel={stop}
        onLostPointerCapture={stop}
        className={classes(
          "relative z-10 w-px shrink-0 cursor-col-resize touch-none transition-colors outline-offset-0! before:absolute before:inset-y-0 before:-left-1 before:w-2.25 focus-visible:z-30",
          dragging ? "bg-accent" : "bg-line hover:bg-accent-line focus-visible:bg-accent-ink",
        )}
      />
    ),
    <div
      key="rest"
      style={{ minWidth: `min(${restMin}px, 100% - ${pane ? min + 1 : 0}px)` }}
      className="flex min-h-0 flex-1 flex-col"
    >
      {children}
    </div>,
  ];
  return (
    <div ref={box} className="flex min-h-0 flex-1">
      {side === "start" ? parts : parts.toReversed()}
    </div>
  );
}
