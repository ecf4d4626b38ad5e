import { clamp } from "../../../../src/shared/base/numbers.ts";

// Pixels.
const TRANSPORT_HEIGHT = 40;
const RULER_HEIGHT = 44;
const LANE_HEIGHT = 60;
const TOOLBAR_HEIGHT = 48;
const RESIZER_HEIGHT = 1;
/** What the dock leaves of the stage. */
const MIN_STAGE_HEIGHT = 200;

export const DOCK_DEFAULT_HEIGHT = TRANSPORT_HEIGHT + RULER_HEIGHT + 3 * LANE_HEIGHT;
export const DOCK_MIN_HEIGHT = TRANSPORT_HEIGHT + RULER_HEIGHT + LANE_HEIGHT;
const DOCK_MAX_HEIGHT = 560;

/** `shellHeight` is the height of the whole screen. */
export function clampDockHeight({ height, shellHeight }: { height: number; shellHeight: number }): number {
  const room = shellHeight - TOOLBAR_HEIGHT - MIN_STAGE_HEIGHT - RESIZER_HEIGHT;
  const upper = clamp(room, DOCK_MIN_HEIGHT, DOCK_MAX_HEIGHT);
  return clamp(height, DOCK_MIN_HEIGHT, upper);
}
