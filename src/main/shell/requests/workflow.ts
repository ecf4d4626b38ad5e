import { approveStage, workflowStatus } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const workflowRequests = ({ workspaces }: Shell): Handlers<ChannelsOf<"workflow">> => ({
  "workflow:status": (request, slug) => workflowStatus(workspaces.requireWorkspace(request), slug),
  "workflow:approve": (request, slug, stage) =>
    approveStage(workspaces.requireWorkspace(request), slug, stage),
});
