import { useLayoutEffect, useRef, type ReactNode } from "react";
import { useWheel } from "../../../shell/kit/index.ts";
import { GUTTER, LABEL_WIDTH, RULER_HEIGHT } from "../dimensions.ts";
import { turnWheel } from "./gestures.ts";
import { useView, type Viewport } from "./viewport.ts";

export interface ScrollAreaProps {
  viewport: Viewport;
  /** The labels' column and the lanes beside it, as wide as all of time. */
  children: ReactNode;
}

/**
 * Scrolls up and down by itself. Sideways it is scrolled to where the viewport is, which follows where the browser
 * scrolls to show the clip that the keyboard has reached.
 */
export function ScrollArea({ viewport, children }: ScrollAreaProps) {
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  useWheel(box, (event) => {
    const lanesLeft = content.current!.getBoundingClientRect().left + LABEL_WIDTH;
    turnWheel(viewport, event, { anchor: viewport.frameAt(event.clientX - lanesLeft) });
  });
  useLayoutEffect(() => {
    const measure = () => viewport.resize(box.current!.clientWidth - LABEL_WIDTH);
    const observer = new ResizeObserver(measure);
    observer.observe(box.current!);
    measure();
    return () => observer.disconnect();
  }, [viewport]);

  const contentWidth = useView(viewport, (view) => view.contentWidth);
  const offset = useView(viewport, (view) => view.offset);
  // Lanes that have yet to grow can't be scrolled so far, so this waits until they are as wide as they will be.
  useLayoutEffect(() => {
    box.current!.scrollLeft = offset;
  }, [offset, contentWidth]);
  return (
    <div
      ref={box}
      onScroll={(event) => viewport.scrolledTo(event.currentTarget.scrollLeft)}
      style={{ scrollPadding: `${RULER_HEIGHT}px ${GUTTER}px 0 ${LABEL_WIDTH + GUTTER}px` }}
      className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto overscroll-contain"
    >
      <div
        ref={content}
        style={{
          width: LABEL_WIDTH + contentWidth,
          gridTemplate: `${RULER_HEIGHT}px 1fr / ${LABEL_WIDTH}px 1fr`,
        }}
        className="grid min-h-full overflow-x-clip"
      >
        {children}
      </div>
    </div>
  );
}
