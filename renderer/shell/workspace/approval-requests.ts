import type { ApprovalRequest } from "../../../src/shared/app/agents.ts";
import { Listeners } from "../../../src/shared/base/listeners.ts";
import { api } from "../../api.ts";

const listeners = new Listeners<[ApprovalRequest]>();
/** An agent's request may be what opens the workspace, and then arrives before the workspace's screens do. */
let unheard: ApprovalRequest[] = [];

api?.workspace.onOpened(() => (unheard = []));
api?.agents.onApprovalRequest((request) =>
  listeners.size > 0 ? listeners.emit(request) : unheard.push(request),
);

/** Subscribes to agents' requests for approval, including those that came since the workspace opened. */
export function onApprovalRequest(listener: (request: ApprovalRequest) => void): () => void {
  for (const request of unheard.splice(0)) listener(request);
  return listeners.subscribe(listener);
}
