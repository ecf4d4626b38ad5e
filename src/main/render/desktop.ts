import type { Desktop } from "../../platform/contract.ts";
import { takeProgramsFrom } from "./ffmpeg/index.ts";

/** What drawing pictures takes of the desktop. */
export type RenderDesktop = Pick<Desktop, "app" | "hiddenPages" | "images">;

let current: RenderDesktop | undefined;

/** Before anything is rendered. */
export function startRendering(desktop: RenderDesktop): void {
  current = desktop;
  takeProgramsFrom(desktop.app);
}

export function desktop(): RenderDesktop {
  if (!current) throw new Error("Rendering hasn't been started.");
  return current;
}
