import type { Desktop } from "../../platform/contract.ts";
import type { NarrationWindows } from "./narration-windows.ts";
import type { AppWindows } from "./windows.ts";
import type { OpenWorkspaces } from "./workspaces.ts";

/** What answers to pages, the menu and the other parts of the app work with. */
export interface Shell {
  desktop: Desktop;
  windows: AppWindows;
  narrationWindows: NarrationWindows;
  workspaces: OpenWorkspaces;
}
