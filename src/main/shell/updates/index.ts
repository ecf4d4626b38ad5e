/** Keeps an installed copy current: looks for new versions, downloads one when asked to, installs it at quitting. */
export { updateMenuItem, updateMenuKey } from "./menu.ts";
export { dismissUpdate, onUpdateStatus, updateStatus } from "./status.ts";
export { checkForUpdates, downloadUpdate, openUpdater, quitAndInstall, startUpdater } from "./updater.ts";
