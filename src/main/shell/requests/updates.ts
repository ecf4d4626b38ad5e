import {
  checkForUpdates,
  dismissUpdate,
  downloadUpdate,
  quitAndInstall,
  updateStatus,
} from "../updates/index.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const updateRequests: Handlers<ChannelsOf<"updates">> = {
  "updates:status": updateStatus,
  "updates:check": () => checkForUpdates(),
  "updates:download": downloadUpdate,
  "updates:install": quitAndInstall,
  "updates:dismiss": dismissUpdate,
};
