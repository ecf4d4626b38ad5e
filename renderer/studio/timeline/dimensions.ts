/** Sizes of the timeline, in pixels. */

/** The column of track labels. */
export const LABEL_WIDTH = 188;
/** Empty room before frame 0. */
export const GUTTER = 16;
/** The ruler, and the corner beside it. */
export const RULER_HEIGHT = 44;
export const FOOTER_HEIGHT = 26;

/** A clip on a lane, and on a minimised one. */
export const NODE_HEIGHT = 58;
export const COLLAPSED_NODE_HEIGHT = 30;
/** Between a clip and the upper and lower edge of its lane. */
export const NODE_INSET = 3;
export const LANE_HEIGHT = NODE_HEIGHT + 2 * NODE_INSET;
export const COLLAPSED_LANE_HEIGHT = COLLAPSED_NODE_HEIGHT + 2 * NODE_INSET;

/** However short a clip, it can be taken hold of. */
export const MIN_CLIP_WIDTH = 8;
/** The pointer's way from a press to a drag. */
export const DRAG_THRESHOLD_PX = 3;
/** How far the strips that trim a clip reach beyond it and into it. */
export const TRIM_OUTSIDE = 4;
export const TRIM_INSIDE = 6;
