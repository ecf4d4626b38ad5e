/** Chooses the procedures of a turn: the one that the page names, those a fast model finds, and those already followed. */
import { generateText, Output, type LanguageModel } from "ai";
import { z } from "zod";
import type { ChatMessage, ChatStartRequest } from "../../../shared/assistant/chat.ts";
import { FAST_MODEL } from "../../../shared/assistant/model-tiers.ts";
import type { GatewayProvider } from "../../service/index.ts";
import { workflowStatus, type Workspace } from "../../workspace/index.ts";
import { latestUserText, lines, messageText, orNull, paragraphs } from "../texts.ts";
import { getProcedure, procedureIndex, PROCEDURES } from "./procedures.ts";

const MAX_INJECTED = 2;
const PROCEDURE_CHAR_BUDGET = 12_000;
/** For the whole call, its retries included. */
const CLASSIFY_TIMEOUT_MS = 3000;

/** `inject` goes into the prompt in full; of `recommend` it only gives the ids. */
export interface ProcedureChoice {
  inject: string[];
  recommend: string[];
}

const ClassifierOutput = z.object({
  procedures: z.array(z.object({ id: z.string(), relevance: z.enum(["high", "medium", "none"]) })),
});

/** In the classifier's order. */
export type ProcedureRatings = Map<string, "high" | "medium" | "none">;

/** Never fails: a turn runs without procedures rather than not at all. */
export async function chooseProcedures(
  workspace: Workspace,
  { conversationId, video, view, messages }: ChatStartRequest,
  gateway: GatewayProvider,
  signal: AbortSignal,
): Promise<ProcedureChoice> {
  try {
    const active = workspace.db.activeProcedures(conversationId);
    const message = latestUserText(messages);
    if (message === null) return resolveProcedures({ active });

    const named = messages.at(-1)!.metadata?.procedure;
    const explicit = typeof named === "string" ? named : undefined;
    let classified: ProcedureRatings | null = null;
    if (explicit === undefined) {
      const stage = video ? orNull(() => workflowStatus(workspace, video).current) : null;
      const previousReply = previousAssistantText(messages);
      classified = await classifyProcedures(
        gateway(FAST_MODEL),
        { message, previousReply, stage, view, active },
        signal,
      );
    }
    signal.throwIfAborted();
    const choice = resolveProcedures({ explicit, classified, active });
    workspace.db.setActiveProcedures(conversationId, choice.inject);
    return choice;
  } catch {
    return { inject: [], recommend: [] };
  }
}

const previousAssistantText = (messages: readonly ChatMessage[]): string =>
  messageText(messages.slice(0, -1).findLast(({ role }) => role === "assistant"));

const CLASSIFIER_SYSTEM = lines(
  "You decide which standard operating procedures an assistant in a video-making app should follow for the user's latest message.",
  "Rate each listed procedure:",
  "- high: the message asks for the task that the procedure covers, now. A go-ahead to a task that the previous reply proposed counts.",
  "- medium: the message is related and the procedure might help, but it is not clearly that task.",
  "- none: anything else, including questions about the work, small edits, and tasks that the procedure excludes.",
  "Most messages match no procedure. Use high only for a confident match. Return every listed procedure with a rating.",
);

/** Null when the model is late, fails, or answers in another form. */
async function classifyProcedures(
  model: LanguageModel,
  asked: {
    message: string;
    previousReply: string;
    stage: string | null;
    view: string | null;
    active: string[];
  },
  signal: AbortSignal,
): Promise<ProcedureRatings | null> {
  const { message, previousReply, stage, view, active } = asked;
  const prompt = paragraphs(
    `Open tab: ${view || "none"}. Production stage: ${stage ?? "none"}.`,
    active.length > 0 && `Procedures already being followed in this conversation: ${active.join(", ")}.`,
    previousReply && `The assistant's previous reply began:\n"""${previousReply.slice(0, 400)}"""`,
    `Procedures:\n${procedureIndex("full")}`,
    `User's latest message:\n"""${message.slice(0, 2000)}"""`,
  );
  try {
    const { output } = await generateText({
      model,
      system: CLASSIFIER_SYSTEM,
      prompt,
      output: Output.object({ schema: ClassifierOutput }),
      abortSignal: AbortSignal.any([signal, AbortSignal.timeout(CLASSIFY_TIMEOUT_MS)]),
    });
    return new Map(output.procedures.map(({ id, relevance }) => [id, relevance]));
  } catch {
    return null;
  }
}

/** Ids that name no procedure are ignored, wherever they come from. */
export function resolveProcedures(
  {
    explicit,
    classified,
    active,
  }: { explicit?: string; classified?: ProcedureRatings | null; active: string[] },
  procedures = PROCEDURES,
): ProcedureChoice {
  const rated = (relevance: string) =>
    [...(classified ?? [])].flatMap(([id, is]) => (is === relevance ? [id] : []));
  const kept = active.filter((id) => classified?.get(id) !== "none");
  const wanted = new Set([...(explicit ? [explicit] : []), ...rated("high"), ...kept]);

  const choice: ProcedureChoice = { inject: [], recommend: [] };
  let room = PROCEDURE_CHAR_BUDGET;
  for (const id of new Set([...wanted, ...rated("medium")])) {
    const length = getProcedure(id, procedures)?.body.length;
    if (length === undefined) continue;
    const isInjected = wanted.has(id) && choice.inject.length < MAX_INJECTED && length <= room;
    choice[isInjected ? "inject" : "recommend"].push(id);
    if (isInjected) room -= length;
  }
  return choice;
}
