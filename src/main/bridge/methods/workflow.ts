/** The methods that follow a video through its stages. None of them approves one: only the user does. */
import { setTimeout as wait } from "node:timers/promises";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import { STAGE_IDS, type StageStatus } from "../../../shared/workspace/workflow.ts";
import { accountStatus, whenAccountRead } from "../../service/index.ts";
import { send } from "../../shell/events.ts";
import { workflowStatus } from "../../workspace/index.ts";
import { AgentFailure } from "../failure.ts";
import { stageStatus } from "./gates.ts";
import type { Method } from "./method.ts";
import { num, str, videoOf } from "./params.ts";
import { announce, requireOpen, runTool } from "./run-tool.ts";

const LONGEST_WAIT_SECONDS = 3600;
const APPROVAL_POLL_MS = 1000;

export const status: Method = async ({ ws }, params) => {
  const named = str(params, "video");
  const listed = ws.listVideos().filter(({ slug }) => !named || slug === named);
  if (named && listed.length === 0) throw new AgentFailure("NOT_FOUND", `No video named "${named}".`);
  const videos = listed.map(({ slug, title }) => {
    const { current, stages } = workflowStatus(ws, slug);
    return { slug, title, currentStage: current, stages: stages.map(describeStage) };
  });
  await whenAccountRead();
  return {
    data: {
      workspace: { name: ws.manifest.name, root: ws.root },
      openVideo: ws.manifest.lastVideo ?? null,
      videos,
      account: { signedIn: accountStatus().signedIn },
    },
  };
};

function describeStage(stage: StageStatus) {
  const { id, approvedAt, unlocked: open, ready } = stage;
  const approved = approvedAt !== null;
  return { stage: id, approved, open, ready, ...(open && !approved && { checklist: checklistOf(stage) }) };
}

const checklistOf = ({ checks }: StageStatus) =>
  checks.map(({ label, ok, required }) => ({ item: label, done: ok, required }));

export const createVideo: Method = (context, params) => {
  const { slug, title } = context.ws.createVideo({
    title: str(params, "title", { required: true }),
    description: str(params, "description", { required: true }),
  });
  context.ws.updateManifest({ lastVideo: slug });
  const { brief, script, storyboard, manifest } = videoPaths(slug);
  announce(context, [manifest]);
  return {
    data: { slug, title, files: [brief, script, storyboard, manifest] },
    // A new slug holds only letters, digits and hyphens.
    next: [`Write ${brief}, then: ostrel approve-request --video ${slug} --stage brief --summary "…"`],
  };
};

export const approveRequest: Method = async (context, params) => {
  const { ws, win } = context;
  const video = videoOf(ws, params);
  const named = str(params, "stage", { required: true });
  const stage = STAGE_IDS.find((id) => id === named);
  if (!stage) throw new AgentFailure("USAGE", `--stage must be one of ${STAGE_IDS.join(", ")}.`);
  const { summary } = await runTool(context, "request_approval", {
    video,
    stage,
    summary: str(params, "summary", { fallback: `The ${stage} is ready for review.` }),
  });

  const state = stageStatus(ws, video, stage);
  if (state.approvedAt) return { data: { approved: true, approvedAt: state.approvedAt } };
  requireApprovable(state);
  send(win, "agent:approvalRequest", { video, stage, summary });

  const seconds = num(params, "wait") ?? 0;
  const deadline = Date.now() + Math.min(seconds, LONGEST_WAIT_SECONDS) * 1000;
  while (Date.now() < deadline) {
    await wait(APPROVAL_POLL_MS, undefined, { ref: false });
    requireOpen(ws);
    const approvedAt = ws.db.approvals(video)[stage];
    if (approvedAt) return { data: { approved: true, approvedAt } };
  }
  const hint = seconds
    ? "They haven't approved it yet. Stop and let the user review."
    : "Stop here and tell the user. Pass --wait <seconds> to wait for their approval.";
  throw new AgentFailure("NEEDS_USER", `Asked the user to approve the ${stage} in Ostrel.`, hint, {
    video,
    stage,
  });
};

function requireApprovable(stage: StageStatus): void {
  if (!stage.unlocked) {
    const hint = "Get the earlier stages approved first (`ostrel status`).";
    throw new AgentFailure("STAGE_LOCKED", `The ${stage.id} stage isn't open yet.`, hint);
  }
  if (!stage.ready) {
    throw new AgentFailure(
      "CHECK_FAILED",
      `The ${stage.id} isn't ready to approve.`,
      "Finish the required checklist items first.",
      { checklist: checklistOf(stage) },
    );
  }
}
