/** Up to three suggestions for the user's next message, written by a fast model from a summary of where things stand. */
import { z } from "zod";
import { NEXT_STEP_ICONS, type ChatMessage, type NextStep } from "../../shared/assistant/chat.ts";
import { FAST_MODEL } from "../../shared/assistant/model-tiers.ts";
import type { Plan } from "../../shared/assistant/plans.ts";
import { asNarrated } from "../../shared/workspace/script.ts";
import { mediaItems } from "../../shared/workspace/storyboard.ts";
import { stageLabel, type StageStatus } from "../../shared/workspace/workflow.ts";
import { gatewayProvider } from "../service/index.ts";
import { existsInside, workflowStatus, type Workspace } from "../workspace/index.ts";
import { isOpen } from "./plans.ts";
import { joined, lines, messageText, orNull } from "./texts.ts";

/** For the whole call, its retries included. */
const TIMEOUT_MS = 8000;

const SYSTEM = [
  "You suggest the user's next messages to an assistant in a video-making app whose stages run in order, brief → script → storyboard → media → video, each approved before the next unlocks.",
  "Read the video's state first: a suggestion must be the logical next step from exactly that state (continue what the assistant just did, act on what it proposed, fill what the current stage still needs, or approve a stage that is ready).",
  'Never suggest something already done or already true, work in a locked stage, approving a stage that is not ready, generating something that already exists, or vague or generic actions ("Review the video", "Make it better", "Keep going").',
  "Return up to three, most useful first, and fewer or none when there is no clearly useful step: No suggestion is better than a pointless one.",
  "Titles are 2 to 4 words in sentence case without a full stop, and the prompt is what the user would send, plain and short, naming the specific scene, section or stage when that helps.",
].join(" ");

const nextStepsOutput = () =>
  z.object({
    steps: z
      .array(
        z.object({
          title: z.string().describe("2 to 4 words, an action, e.g. 'Build the scenes'"),
          detail: z.string().describe("Under 8 words saying what it does"),
          prompt: z
            .string()
            .describe("The message the user would send, in their voice, one or two sentences"),
          icon: z.enum(NEXT_STEP_ICONS),
        }),
      )
      .max(3)
      .describe("0 to 3 steps. Empty when there is no clear, useful next step."),
  });

export async function suggestNextSteps(
  workspace: Workspace,
  { conversationId, video, view }: { conversationId: string; video: string | null; view: string | null },
): Promise<NextStep[]> {
  const messages = workspace.db.loadMessages(conversationId);
  if (!messages.some(({ role }) => role === "assistant")) return [];
  const state = video && videoState(workspace, video);
  const prompt = nextStepsContext({ messages, view, state, plan: workspace.db.getPlan(conversationId) });
  const { generateText, Output } = await import("ai");
  const { output } = await generateText({
    model: (await gatewayProvider())(FAST_MODEL),
    system: SYSTEM,
    prompt,
    output: Output.object({ schema: nextStepsOutput() }),
    abortSignal: AbortSignal.timeout(TIMEOUT_MS),
  });
  return output.steps;
}

function nextStepsContext(input: {
  messages: ChatMessage[];
  view: string | null;
  state: string | null;
  plan: Plan | null;
}) {
  const { messages, view, state, plan } = input;
  const open = plan?.status === "active" ? plan.steps.filter(isOpen).slice(0, 3) : [];
  const asked = messageText(messages.findLast(({ role }) => role === "user"));
  const reply = messageText(messages.findLast(({ role }) => role === "assistant"));
  return lines(
    state || "No video is open.",
    `Open tab: ${view || "none"}.`,
    open.length > 0 &&
      `Active plan "${plan!.title}". Open steps: ${open.map(({ title }) => title).join("; ")}.`,
    asked && `User's last message: "${asked.slice(0, 300)}"`,
    // A reply's summary and proposals stand at its end.
    reply && `Assistant's last reply (end): "${reply.length > 700 ? `…${reply.slice(-700)}` : reply}"`,
  );
}

/** Null when the workflow can't be read; any other fact that can't be read is left out. */
function videoState(workspace: Workspace, slug: string): string | null {
  const status = orNull(() => workflowStatus(workspace, slug));
  if (!status) return null;
  const title = orNull(() => workspace.summarise(slug).title);
  const stages = status.stages.map((stage) => `${stageLabel(stage.id)} ${stageState(stage)}`).join(" · ");
  const facts = joined("; ", ...FACTS.map((fact) => orNull(() => fact(workspace, slug))));

  const failing = status.stages.find(({ id }) => id === status.current)!.checks.filter(({ ok }) => !ok);
  const toDo = (heading: string, required: boolean, most: number) => {
    const labels = failing.filter((check) => check.required === required).map(({ label }) => label);
    return labels.length > 0 && `${heading}: ${labels.slice(0, most).join("; ")}`;
  };
  const outstanding = joined(", ", toDo("still required", true, 3), toDo("recommended", false, 2));
  return lines(
    `Video${title ? ` "${title}"` : ""}: ${stages}.`,
    facts && `Has: ${facts}.`,
    `Current stage: ${stageLabel(status.current)}, ${outstanding || "nothing outstanding"}.`,
  );
}

function stageState({ approvedAt, unlocked, ready }: StageStatus): string {
  if (approvedAt) return "approved";
  if (!unlocked) return "locked";
  return ready ? "in progress, ready to approve" : "in progress";
}

const share = <Item>(items: Item[], test: (item: Item) => unknown) =>
  `${items.filter(test).length}/${items.length}`;

const FACTS: readonly ((workspace: Workspace, slug: string) => string | false)[] = [
  (workspace, slug) => {
    const { sections, recording } = asNarrated(workspace.getScript(slug));
    if (sections.length === 0) return "script empty";
    const narrated = share(sections, (section) => section.recording || section.audio);
    return `script ${sections.length} sections, narration ${narrated}${recording ? " (from the user's own recording)" : ""}`;
  },
  (workspace, slug) => {
    const { scenes } = workspace.getStoryboard(slug);
    return scenes.length > 0
      ? `storyboard ${scenes.length} scenes, frames ${share(scenes, ({ image }) => image)}`
      : "storyboard empty";
  },
  (workspace, slug) => {
    const items = mediaItems(workspace.getStoryboard(slug)).filter(({ asset }) => asset.kind !== "component");
    return (
      items.length > 0 &&
      `media ${share(items, ({ asset }) => asset.path && existsInside(workspace.root, asset.path))} ready`
    );
  },
  (workspace, slug) => {
    const { clipCount, durationInFrames, fps } = workspace.summarise(slug);
    return clipCount > 0
      ? `timeline ${clipCount} clips, ${fps ? Math.round(durationInFrames / fps) : 0}s`
      : "timeline empty";
  },
];
