import type { Bounds, Size } from "../../platform/contract.ts";

/** The sizes that a main window changes between. */
export const LAYOUTS = {
  welcome: { width: 960, height: 640 },
  onboarding: { width: 960, height: 640 },
  workspace: { width: 1480, height: 940 },
} as const satisfies Record<string, Size>;

export type WindowLayout = keyof typeof LAYOUTS;

/** What a window leaves free of the screen at least, both sides together. */
const MARGIN = 40;

/** In the middle of the area, and smaller than wanted where the area is. */
export function centred(wanted: Size, area: Bounds): Bounds {
  const width = Math.min(wanted.width, area.width - MARGIN);
  const height = Math.min(wanted.height, area.height - MARGIN);
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}
