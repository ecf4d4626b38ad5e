import type { PageRequest } from "../../../platform/contract.ts";
import {
  abortChat,
  deleteConversation,
  isReportFile,
  startChat,
  submitErrorReport,
  suggestNextSteps,
} from "../../assistant/index.ts";
import { send } from "../events.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

const MOST_REASON_CHARS = 2000;

export function chatRequests({ desktop, workspaces }: Shell): Handlers<ChannelsOf<"chat">> {
  const workspaceOf = (request: PageRequest) => workspaces.requireWorkspace(request);
  return {
    "chat:start": (request, turn) => {
      const { window, signal } = request;
      startChat(
        workspaceOf(request),
        turn,
        {
          chunk: (chunk) => send(window, `chat:chunk:${turn.streamId}`, chunk),
          end: (error) => send(window, `chat:end:${turn.streamId}`, error),
          planChanged: (plan) => send(window, "plan:changed", plan),
          filesChanged: (paths) => send(window, "workspace:changed", { paths, source: "assistant" }),
          signal,
        },
        { printsUsage: !desktop.app.packaged },
      );
    },
    "chat:abort": (_request, streamId) => abortChat(streamId),

    "chat:conversations": (request) => workspaceOf(request).db.listConversations(),
    "chat:loadMessages": (request, id) => workspaceOf(request).db.loadMessages(id),
    "chat:deleteConversation": (request, id) => deleteConversation(workspaceOf(request), id),

    "chat:toolDecisions": (request, id) => workspaceOf(request).db.toolDecisions(id),
    "chat:setToolDecision": (request, id, toolCallId, { status, reason, at }) => {
      const { db } = workspaceOf(request);
      if (status !== "accepted" && status !== "declined") throw new Error("Unknown decision.");
      db.setToolDecision(id, toolCallId, {
        status,
        ...(typeof reason === "string" && { reason: reason.slice(0, MOST_REASON_CHARS) }),
        at: typeof at === "string" ? at : new Date().toISOString(),
      });
    },

    "chat:nextSteps": (request, input) => suggestNextSteps(workspaceOf(request), input),

    "chat:reportError": (request, report) => submitErrorReport(desktop.app, workspaceOf(request), report),
    "chat:revealReport": async (_request, file) => {
      if (isReportFile(desktop.app, file)) await desktop.opener.reveal(file);
    },
  };
}
