import { useLayoutEffect, useRef, type ReactNode } from "react";
import { useWheel } from "../../../kit/index.ts";
import { GUTTER, LABEL_WIDTH, RULER_HEIGHT } from "../dimensions.ts";
import type { Viewport } from "./viewport.ts";

export interface ScrollAreaProps {
  viewport: Viewport;
  onWheel: (event: WheelEvent) => void;
  /** The labels' column and the lanes beside it, as wide as all of time. */
  children: ReactNode;
}

/**
 * Scrolls up and down by itself. Sideways it is scrolled to where the viewport is, which follows where the browser
 * scrolls to show the clip that the keyboard has reached.
 */
export function ScrollArea({ viewport, onWheel, children }: ScrollAreaProps) {
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  useWheel(box, onWheel);
  useLayoutEffect(() => {
    const follow = () => {
      const { contentWidth, offset } = viewport.state;
      content.current!.style.width = `${LABEL_WIDTH + contentWidth}px`;
      // Only now: lanes that have yet to grow can't be scrolled so far.
      box.current!.scrollLeft = offset;
    };
    const measure = () => viewport.resize(box.current!.clientWidth - LABEL_WIDTH);
    const observer = new ResizeObserver(measure);
    observer.observe(box.current!);
    const stop = viewport.subscribe(follow);
    measure();
    follow();
    return () => {
      observer.disconnect();
      stop();
    };
  }, [viewport]);
  return (
    <div
      ref={box}
      onScroll={(event) => viewport.scrolledTo(event.currentTarget.scrollLeft)}
      style={{ scrollPadding: `${RULER_HEIGHT}px ${GUTTER}px 0 ${LABEL_WIDTH + GUTTER}px` }}
      className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto overscroll-contain"
    >
      <div
        ref={content}
        style={{ gridTemplate: `${RULER_HEIGHT}px 1fr / ${LABEL_WIDTH}px 1fr` }}
        className="grid min-h-full overflow-x-clip"
      >
        {children}
      </div>
    </div>
  );
}
