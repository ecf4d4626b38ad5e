import type { DesktopBridge } from "../../platform/contract.ts";
import { createApi } from "../../shared/bridge/index.ts";

// Runs in every app page before the page's own scripts, and gives them the one way to the process.
declare const desktopBridge: DesktopBridge;

Object.defineProperty(globalThis, "api", { value: createApi(desktopBridge), enumerable: true });
