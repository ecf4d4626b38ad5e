import type { App, Desktop, Windows } from "../../platform/contract.ts";

/** What the service client needs of the desktop. */
export interface ServiceDesktop {
  app: Pick<App, "packaged" | "serviceUrl" | "path" | "handleLinks" | "onOpenUrl" | "onSecondStart">;
  windows: Pick<Windows, "focused" | "all">;
  secureStore: Desktop["secureStore"];
  opener: Pick<Desktop["opener"], "openUrl">;
}

let current: ServiceDesktop | undefined;

export function setDesktop(desktop: ServiceDesktop): void {
  current = desktop;
}

export function desktop(): ServiceDesktop {
  if (!current) throw new Error("The service was asked for before it was opened.");
  return current;
}
