import { agentSetupStatus, setupAgentAccess } from "../../agent-docs/index.ts";
import {
  availableLauncher,
  installationOf,
  installToTerminal,
  setupOptions,
  terminalInstallStatus,
} from "../../bridge/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const agentRequests = ({ desktop, workspaces }: Shell): Handlers<ChannelsOf<"agents">> => ({
  "agents:status": ({ window }) => {
    const workspace = workspaces.workspaceOfWindow(window);
    const installation = installationOf(desktop.app);
    return {
      workspace: workspace ? agentSetupStatus(workspace) : null,
      cli: availableLauncher(installation),
      terminal: terminalInstallStatus(installation),
    };
  },
  "agents:setup": (request) =>
    setupAgentAccess(workspaces.requireWorkspace(request), setupOptions(installationOf(desktop.app))),
  "agents:installTerminal": () => installToTerminal(installationOf(desktop.app)),
});
