import type { Shell } from "../shell.ts";
import type { Handlers } from "./handlers.ts";

type Answered = "narration:open" | "narration:mediaAccess" | "narration:openPrivacySettings";

/** Where each system lets people decide who may use a device. Linux has no such place. */
const PRIVACY_SETTINGS: Partial<Record<NodeJS.Platform, { camera: string; microphone: string }>> = {
  darwin: {
    camera: "x-apple.systempreferences:com.apple.preference.security?Privacy_Camera",
    microphone: "x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone",
  },
  win32: { camera: "ms-settings:privacy-webcam", microphone: "ms-settings:privacy-microphone" },
};

export const narrationRequests = ({ desktop, narrationWindows, workspaces }: Shell): Handlers<Answered> => ({
  "narration:open": (request, slug, sectionId) => {
    const editor = narrationWindows.editorOf(request);
    if (!editor) throw new Error("No editor window.");
    workspaces.requireWorkspace(request).getVideo(slug); // fails when there is nothing to record for
    narrationWindows.openNarrationWindow({ editor, slug, sectionId });
  },

  // On macOS the browser that shows the windows asks the person itself, when a page first records.
  "narration:mediaAccess": (_request, kind) => {
    if (kind !== "microphone" && kind !== "camera") throw new Error("Unknown device.");
    return "granted";
  },

  "narration:openPrivacySettings": async (_request, kind) => {
    const settings = PRIVACY_SETTINGS[process.platform];
    if (settings) await desktop.opener.openUrl(kind === "camera" ? settings.camera : settings.microphone);
  },
});
