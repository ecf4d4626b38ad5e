import { useEffect, useEffectEvent } from "react";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { isTyping } from "../../../shell/kit/index.ts";
import type { Viewport } from "./viewport.ts";

/** What one line of a wheel that counts in lines stands for. */
const LINE_PX = 16;
/** One event zooms by at most so many pixels' worth. */
const MAX_ZOOM_PX = 60;
const ZOOM_PER_PX = 0.004;

const ZOOM_KEYS: Record<string, (viewport: Viewport, playhead: number) => void> = {
  "=": (viewport, playhead) => viewport.zoomStep("in", playhead),
  "+": (viewport, playhead) => viewport.zoomStep("in", playhead),
  "-": (viewport, playhead) => viewport.zoomStep("out", playhead),
  _: (viewport, playhead) => viewport.zoomStep("out", playhead),
  "\\": (viewport) => viewport.toggleFit(),
};

/** For the whole window, as long as the timeline is there. */
export function useZoomKeys(viewport: Viewport, playhead: () => number) {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const zoom = ZOOM_KEYS[event.key];
    if (!zoom || event.metaKey || event.ctrlKey || event.altKey || isTyping(event)) return;
    event.preventDefault();
    zoom(viewport, playhead());
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event);
    addEventListener("keydown", listener);
    return () => removeEventListener("keydown", listener);
  }, []);
}

export interface WheelOptions {
  /** The frame that a zoom leaves in place. */
  anchor: number;
  /** The wheel has nothing else to scroll here, so that turning it down moves through time. */
  alwaysPans?: boolean;
}

/** With Ctrl or Command the wheel zooms, sideways or with Shift it moves through time, else it scrolls the tracks. */
export function turnWheel(viewport: Viewport, event: WheelEvent, { anchor, alwaysPans }: WheelOptions) {
  const unit = [1, LINE_PX, viewport.state.frameWidth][event.deltaMode]!;
  const [across, down] = [event.deltaX * unit, event.deltaY * unit];
  if (event.ctrlKey || event.metaKey) {
    event.preventDefault();
    viewport.zoomBy(Math.exp(-ZOOM_PER_PX * clamp(down, -MAX_ZOOM_PX, MAX_ZOOM_PX)), anchor);
    return;
  }
  const isSideways = Math.abs(across) > Math.abs(down);
  if (!isSideways && !event.shiftKey && !alwaysPans) return;
  const pixels = isSideways ? across : down;
  if (pixels === 0) return;
  event.preventDefault();
  viewport.panBy(pixels);
}
