import "./surroundings.ts";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { startDesktop } from "../platform/index.ts";
import { startApp } from "./app.ts";
import { markStartup } from "./shell/startup-marks.ts";

markStartup("main:modules-loaded");
const built = (name: string) => fileURLToPath(new URL(`../../build/${name}`, import.meta.url));
const desktop = await startDesktop({
  name: "Ostrel",
  entry: import.meta.filename,
  pages: built("pages"),
  preload: readFileSync(built("preload.js"), "utf8"),
});
await startApp(desktop, { stageRoot: built("stage") });
