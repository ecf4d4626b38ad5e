/** What stands before generating: the workflow's stage, the account, and the user's consent. */
import { previousStage, type StageId, type StageStatus } from "../../../shared/workspace/workflow.ts";
import { quoteShell } from "../../agent-docs/index.ts";
import { accountStatus, whenAccountRead } from "../../service/index.ts";
import { workflowStatus, type Workspace } from "../../workspace/index.ts";
import { AgentFailure } from "../failure.ts";
import type { Params } from "./method.ts";
import { flag } from "./params.ts";

export const stageStatus = (ws: Workspace, video: string, stage: StageId): StageStatus =>
  workflowStatus(ws, video).stages.find(({ id }) => id === stage)!;

export function requireStage(ws: Workspace, video: string, stage: StageId): void {
  if (stageStatus(ws, video, stage).unlocked) return;
  const previous = previousStage(stage);
  throw new AgentFailure(
    "STAGE_LOCKED",
    `The ${stage} stage isn't open for "${video}" yet: the ${previous} needs the user's approval.`,
    `Finish the ${previous}, then: ostrel approve-request --video ${quoteShell(video)} --stage ${previous}`,
  );
}

async function requireAccount(): Promise<void> {
  await whenAccountRead(); // The request may have started the app.
  const { signedIn, termsAccepted } = accountStatus();
  if (!signedIn) {
    const hint = "Ask the user to sign in to Ostrel, then try again.";
    throw new AgentFailure("AUTH", "Nobody is signed in to Ostrel.", hint);
  }
  if (!termsAccepted) {
    const hint = "Ask the user to open Ostrel and accept the terms, then try again.";
    throw new AgentFailure("AUTH", "The user hasn't finished setting up Ostrel.", hint);
  }
}

/** Without `confirm`, fails with a preview of what would be made, and the command that makes it. */
export async function requireConfirm(params: Params, preview: object, command: string): Promise<void> {
  await requireAccount();
  if (flag(params, "confirm")) return;
  const hint = `Show the user what will be made, then run it again with --confirm: ${command} --confirm`;
  throw new AgentFailure("NEEDS_CONFIRMATION", "Nothing was generated.", hint, preview);
}
