import path from "node:path";
import { appState, resolveInside } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const workspaceRequests = ({ desktop, workspaces }: Shell): Handlers<ChannelsOf<"workspace">> => ({
  "workspace:current": ({ window }) => workspaces.workspaceOfWindow(window)?.info ?? null,
  "workspace:recent": () => appState.listRecent(),
  "workspace:removeRecent": (_request, root) => appState.removeRecent(root),
  "workspace:pickAndOpen": ({ window }) => workspaces.promptOpenWorkspace(window, { create: false }),
  "workspace:pickAndCreate": ({ window }) => workspaces.promptOpenWorkspace(window, { create: true }),
  "workspace:open": ({ window }, root) => {
    // Where the app was started from means nothing to a page, and is no workspace.
    if (!path.isAbsolute(root)) throw new Error(`Folder not found: ${root}`);
    return workspaces.openInWindow(window, root);
  },
  "workspace:close": ({ window }) => workspaces.closeWorkspaceInWindow(window),

  "workspace:reveal": async (request, rel = "") => {
    const { root } = workspaces.requireWorkspace(request);
    await desktop.opener.reveal(resolveInside(root, rel, { allowMeta: true }));
  },

  "workspace:setLastVideo": (request, slug) =>
    workspaces.requireWorkspace(request).updateManifest({ lastVideo: slug }),
});
