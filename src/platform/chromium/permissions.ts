import type { PermissionRequest } from "../contract.ts";
import type { CommandParams, Session } from "./devtools.ts";

type ChromiumPermission = NonNullable<CommandParams<"Browser.grantPermissions">[0]>["permissions"][number];

/** What a page can ask for, as the browser and as the app name it. */
const PERMISSIONS: [ChromiumPermission, Omit<PermissionRequest, "frameUrl">][] = [
  ["audioCapture", { permission: "media", mediaTypes: ["audio"] }],
  ["videoCapture", { permission: "media", mediaTypes: ["video"] }],
  ["displayCapture", { permission: "display-capture", mediaTypes: [] }],
  ["clipboardReadWrite", { permission: "clipboard-read", mediaTypes: [] }],
  ["clipboardSanitizedWrite", { permission: "clipboard-write", mediaTypes: [] }],
  ["notifications", { permission: "notifications", mediaTypes: [] }],
  ["geolocation", { permission: "geolocation", mediaTypes: [] }],
  ["idleDetection", { permission: "idle-detection", mediaTypes: [] }],
  ["localFonts", { permission: "local-fonts", mediaTypes: [] }],
  ["midi", { permission: "midi", mediaTypes: [] }],
  ["durableStorage", { permission: "persistent-storage", mediaTypes: [] }],
  ["speakerSelection", { permission: "speaker-selection", mediaTypes: [] }],
  ["wakeLockScreen", { permission: "screen-wake-lock", mediaTypes: [] }],
  ["windowManagement", { permission: "window-management", mediaTypes: [] }],
];

/**
 * The browser asks nobody while pages run, it wants to know beforehand: the app's own pages get what the handler
 * grants for their address, and every other origin, the opaque ones of framed pages too, is refused everything.
 */
export async function applyPermissions(
  browser: Session,
  pageOrigin: string,
  allows: (request: PermissionRequest) => boolean,
): Promise<void> {
  const frameUrl = `${pageOrigin}/index.html`;
  const granted = PERMISSIONS.filter(([, request]) => allows({ frameUrl, ...request })).map(([name]) => name);
  await browser.send("Browser.resetPermissions");
  await browser.send("Browser.grantPermissions", { permissions: [] });
  await browser.send("Browser.grantPermissions", { origin: pageOrigin, permissions: granted });
}
