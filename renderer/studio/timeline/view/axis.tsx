import type { ReactNode } from "react";
import { GUTTER } from "../dimensions.ts";
import { useView, type Viewport } from "./viewport.ts";

export interface AxisProps {
  viewport: Viewport;
  /** How much time it stands for. */
  frames: number;
  children: ReactNode;
}

/**
 * What lies in time stands on an axis, at places that are shares of it: a zoom only changes the axis' width, and the
 * browser does the rest. What lies beyond its end is as good.
 */
export function Axis({ viewport, frames, children }: AxisProps) {
  const width = frames * useView(viewport, (view) => view.pixelsPerFrame);
  return (
    <div style={{ left: GUTTER, width }} className="absolute inset-y-0">
      {children}
    </div>
  );
}

/** A round number near the length: a drag that makes the video a little longer moves nothing else. */
export const axisFrames = (durationInFrames: number) =>
  2 ** Math.floor(Math.log2(Math.max(1, durationInFrames)));
