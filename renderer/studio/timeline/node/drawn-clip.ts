import { MIN_CLIP_WIDTH } from "../dimensions.ts";

/** The part of a clip for which pictures and sounds are drawn, and the scale of that drawing. */
export interface DrawnClip {
  /** Frames, counted from the clip's start. */
  from: number;
  to: number;
  pixelsPerFrame: number;
  /** Of the whole clip, in pixels. */
  width: number;
}

/** A pixel stays free, so that clips that touch can be told apart. */
export const clipWidth = (durationInFrames: number, pixelsPerFrame: number) =>
  Math.max(MIN_CLIP_WIDTH, durationInFrames * pixelsPerFrame - 1);
