import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { startDesktop, type Desktop, type DesktopOptions } from "../platform/index.ts";
import { markStartup } from "./shell/startup-marks.ts";

const built = (name: string) => fileURLToPath(new URL(`../../build/${name}`, import.meta.url));

/**
 * What comes before the app's own modules. A further start needs none of them: it hands its folder to the app that
 * runs already, and ends here.
 */
export async function prepareDesktop(
  options: Pick<DesktopOptions, "entry"> & Partial<DesktopOptions>,
): Promise<Desktop> {
  const desktop = await startDesktop({
    name: "Ostrel",
    icon: built("icon.png"),
    pages: built("pages"),
    preload: readFileSync(built("preload.js"), "utf8"),
    ...options,
  });
  if (!(await desktop.app.takeSingleInstance())) await desktop.app.quit();
  desktop.windows.prepare();
  return desktop;
}

export async function launch(desktop: Desktop): Promise<void> {
  const { startApp } = await import("./app.ts");
  markStartup("main:modules-loaded");
  await startApp(desktop, { stageRoot: built("stage") });
}
