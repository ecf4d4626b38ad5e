import { keepStage } from "../../assistant/index.ts";
import { approveStage, workflowStatus } from "../../workspace/index.ts";
import { send } from "../events.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const workflowRequests = ({ workspaces }: Shell): Handlers<ChannelsOf<"workflow">> => ({
  "workflow:status": (request, slug) => workflowStatus(workspaces.requireWorkspace(request), slug),
  "workflow:approve": (request, slug, stage) => {
    const workspace = workspaces.requireWorkspace(request);
    const status = approveStage(workspace, slug, stage);
    keepStage(workspace, slug, stage);
    // The review bar lists what still waits.
    send(request.window, "workspace:changed", { paths: [], source: "user" });
    return status;
  },
});
