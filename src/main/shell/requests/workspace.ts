import { appState, resolveInside } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const workspaceRequests = ({ desktop, workspaces }: Shell): Handlers<ChannelsOf<"workspace">> => ({
  "workspace:current": ({ window }) => workspaces.workspaceOfWindow(window)?.info ?? null,
  "workspace:recent": () => appState.listRecent(),
  "workspace:removeRecent": (_request, root) => appState.removeRecent(root),
  "workspace:pickAndOpen": ({ window }) => workspaces.promptOpenWorkspace(window, { create: false }),
  "workspace:pickAndCreate": ({ window }) => workspaces.promptOpenWorkspace(window, { create: true }),
  "workspace:open": ({ window }, root) => workspaces.openInWindow(window, root),
  "workspace:close": ({ window }) => workspaces.closeWorkspaceInWindow(window),

  "workspace:reveal": async (request, path = "") => {
    const { root } = workspaces.requireWorkspace(request);
    await desktop.outside.reveal(resolveInside(root, path, { allowMeta: true }));
  },

  "workspace:setLastVideo": (request, slug) =>
    workspaces.requireWorkspace(request).updateManifest({ lastVideo: slug }),
});
