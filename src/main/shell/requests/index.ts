import type { RequestChannel } from "../../../shared/bridge/index.ts";
import type { Backgrounds } from "../../background/index.ts";
import type { Shell } from "../shell.ts";
import { accountRequests } from "./account.ts";
import { agentRequests } from "./agents.ts";
import { appRequests } from "./app.ts";
import { backgroundRequests } from "./background.ts";
import { chatRequests } from "./chat.ts";
import { fileRequests } from "./files.ts";
import type { Handlers } from "./handlers.ts";
import { mediaRequests } from "./media.ts";
import { narrationRequests } from "./narration.ts";
import { planRequests } from "./plans.ts";
import { renderRequests } from "./render.ts";
import { reviewRequests } from "./reviews.ts";
import { studioRequests } from "./studio.ts";
import { updateRequests } from "./updates.ts";
import { videoRequests } from "./videos.ts";
import { voiceRequests } from "./voice.ts";
import { workflowRequests } from "./workflow.ts";
import { workspaceRequests } from "./workspace.ts";

/** What answers to pages, a group of channels a file. */
export const pageHandlers = (shell: Shell, backgrounds: Backgrounds): Handlers<RequestChannel> => ({
  ...appRequests(shell),
  ...updateRequests,
  ...accountRequests,
  ...workspaceRequests(shell),
  ...videoRequests(shell),
  ...mediaRequests(shell),
  ...voiceRequests(shell),
  ...workflowRequests(shell),
  ...chatRequests(shell),
  ...planRequests(shell),
  ...reviewRequests(shell),
  ...fileRequests(shell),
  ...studioRequests(shell),
  ...renderRequests(shell),
  ...backgroundRequests(shell, backgrounds),
  ...narrationRequests(shell),
  ...agentRequests(shell),
});
