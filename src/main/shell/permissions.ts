import type { Windows } from "../../platform/contract.ts";
import { isAppUrl } from "./page-requests.ts";

/** The app's own pages get what they ask for; framed pages, which run what people write, get nothing. */
export function allowMediaFromApp(windows: Windows): void {
  windows.setPermissionHandler(
    ({ frameUrl, permission, mediaTypes }) =>
      isAppUrl(frameUrl, windows) &&
      (permission !== "media" || mediaTypes.every((type) => type === "audio" || type === "video")),
  );
}
