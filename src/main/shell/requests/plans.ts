import type { PageRequest } from "../../../platform/contract.ts";
import type { Plan } from "../../../shared/assistant/plans.ts";
import { cancelPlanByUser } from "../../assistant/index.ts";
import { send } from "../events.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export function planRequests({ workspaces }: Shell): Handlers<ChannelsOf<"plans">> {
  const get = (request: PageRequest, conversationId: string) =>
    workspaces.requireWorkspace(request).db.getPlan(conversationId);

  function save(request: PageRequest, plan: Plan): Plan {
    workspaces.requireWorkspace(request).db.savePlan(plan);
    send(request.window, "plan:changed", plan);
    return plan;
  }

  return {
    "plans:get": get,
    "plans:cancel": (request, conversationId) => {
      const plan = get(request, conversationId);
      return plan && save(request, cancelPlanByUser(plan));
    },
    "plans:dismiss": (request, conversationId) => {
      const plan = get(request, conversationId);
      if (!plan || plan.status === "active") return plan;
      return save(request, { ...plan, dismissedAt: new Date().toISOString() });
    },
  };
}
