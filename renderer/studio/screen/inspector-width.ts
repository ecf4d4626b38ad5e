import { recallText, rememberText } from "../../local-storage.ts";

const INSPECTOR_WIDTH_KEY = "studio.inspector.width";
const INSPECTOR_DEFAULT_WIDTH = 300;

// Pixels.
export const INSPECTOR_MIN_WIDTH = 260;
export const INSPECTOR_MAX_WIDTH = 420;

const isAllowed = (width: number) => width >= INSPECTOR_MIN_WIDTH && width <= INSPECTOR_MAX_WIDTH;

export function readInspectorWidth(): number {
  const stored = Number(recallText(INSPECTOR_WIDTH_KEY));
  return isAllowed(stored) ? stored : INSPECTOR_DEFAULT_WIDTH;
}

export function persistInspectorWidth(width: number): void {
  if (isAllowed(width)) rememberText(INSPECTOR_WIDTH_KEY, String(Math.round(width)));
}
