import type { AppSettings } from "../../../shared/app/settings.ts";
import { normaliseServiceUrl, notifyAccountChanged, serviceUrlLocked } from "../../service/index.ts";
import { appState } from "../../workspace/index.ts";
import { sendToAll } from "../events.ts";
import type { Shell } from "../shell.ts";
import { reportStartup } from "../startup-marks.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

/** A whole https address, or one e-mail address without a subject, a text or further recipients. */
const OPENABLE_LINK = /^(?:https:\/\/\S+|mailto:[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,})$/i;

export const appRequests = ({ desktop, windows, workspaces }: Shell): Handlers<ChannelsOf<"app">> => ({
  "app:getSettings": () => appState.getSettings(),
  "app:updateSettings": ({ window }, patch) => {
    const settings = updateSettings(patch);
    const others = desktop.windows.all().filter((other) => other !== window);
    sendToAll(others, "app:settings", settings);
    return settings;
  },

  "app:setLayout": ({ window }, layout) => {
    const home = workspaces.workspaceOfWindow(window) ? "workspace" : "welcome";
    if (layout === "restore") windows.setWindowLayout(window, home);
    if (layout === "onboarding") windows.setWindowLayout(window, layout);
  },

  "app:firstRender": ({ window }) => {
    windows.firstRender(window);
    const isPrinted = !desktop.app.packaged || Boolean(process.env.QX_STARTUP_TIMING);
    reportStartup("renderer:first-render", { isPrinted });
  },

  "app:openExternal": async (_request, url) => {
    if (!OPENABLE_LINK.test(url)) throw new Error("Only https and mailto links can be opened.");
    await desktop.opener.openUrl(url);
  },

  // The window waits for its page's requests, this one included, so this one can't wait for the window.
  "app:closeWindow": ({ window }) => void window.close(),
});

function updateSettings(patch: Partial<AppSettings>): AppSettings {
  if (!("serviceUrl" in patch)) return appState.updateSettings(patch);
  if (serviceUrlLocked()) throw new Error("This build always uses the Ostrel service.");
  const serviceUrl = patch.serviceUrl ? normaliseServiceUrl(patch.serviceUrl) : undefined;
  const settings = appState.updateSettings({ ...patch, serviceUrl });
  notifyAccountChanged();
  return settings;
}
