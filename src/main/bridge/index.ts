/**
 * The command bridge: a local socket over which outside coding agents work in a workspace. Its `methods` run the
 * assistant's own tools, behind the same gates and review. The launcher makes their command-line client runnable.
 */
import type { App } from "../../platform/contract.ts";
import { refreshAgentAccessIfStale, refreshCliPath } from "../agent-docs/index.ts";
import * as render from "../render/index.ts";
import type { LifecycleHooks } from "../shell/lifecycle.ts";
import { ExportJobs } from "./export-jobs.ts";
import { installationOf } from "./installation.ts";
import { setupOptions, writeLauncher } from "./launcher.ts";
import { AgentBridge } from "./server.ts";

export { installationOf } from "./installation.ts";
export { availableLauncher, setupOptions } from "./launcher.ts";
export { installToTerminal, terminalInstallStatus } from "./terminal.ts";

/** Runs the bridge as long as the app, and keeps the agent documents of opened workspaces current. */
export function agentHooks(app: App): LifecycleHooks[] {
  const installation = installationOf(app);
  let bridge: AgentBridge | undefined;
  return [
    {
      name: "agent-bridge",
      start({ workspaces }) {
        try {
          writeLauncher(installation);
        } catch (error) {
          console.error("[agent-bridge] launcher", error);
        }
        bridge = new AgentBridge({
          installation,
          jobs: new ExportJobs(render),
          workspaceForAgent: (root) => workspaces.workspaceForAgent(root),
        });
        return bridge.start();
      },
      quit: () => bridge?.stop(),
    },
    {
      name: "agent-docs",
      workspaceOpened(workspace) {
        const options = setupOptions(installation);
        if (!refreshAgentAccessIfStale(workspace, options)) refreshCliPath(workspace, options);
      },
    },
  ];
}
