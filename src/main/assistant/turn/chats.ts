import { isModelTier } from "../../../shared/app/settings.ts";
import type { ChatChunk, ChatMessage, ChatStartRequest } from "../../../shared/assistant/chat.ts";
import type { Plan } from "../../../shared/assistant/plans.ts";
import { errorText } from "../../../shared/base/errors.ts";
import type { Workspace } from "../../workspace/index.ts";
import { closeFinishedPlan, resumePlan } from "../plans.ts";
import { latestUserText } from "../texts.ts";

/** What a turn tells the page that started it. */
export interface ChatPage {
  chunk(chunk: ChatChunk): void;
  /** Once, after the last chunk and the save: null, or why the turn failed outside its stream. */
  end(error: string | null): void;
  planChanged(plan: Plan): void;
  filesChanged(paths: string[]): void;
  /** Ends when the page goes away, and with it the turn: nobody could see or stop it. */
  readonly signal: AbortSignal;
}

export interface Turn {
  workspace: Workspace;
  request: ChatStartRequest;
  page: ChatPage;
  signal: AbortSignal;
  readFiles: Map<string, string>;
  printsUsage: boolean;
  /** Stores the conversation, unless a newer turn has begun or it was deleted. */
  save(messages: ChatMessage[]): void;
}

interface RunningTurn {
  workspace: Workspace;
  request: ChatStartRequest;
  controller: AbortController;
  ended: Promise<void>;
}

const running = new Set<RunningTurn>();

/** What outlives a turn, until the app quits. A copied workspace has the same ids, so the key holds the folder too. */
const conversations = new Map<string, { readFiles: Map<string, string>; newest: AbortController }>();
const keyOf = ({ root }: Workspace, conversationId: string) => `${root}\0${conversationId}`;

/** Saves the conversation and returns; the reply then streams to the page. */
export function startChat(
  workspace: Workspace,
  request: ChatStartRequest,
  page: ChatPage,
  { printsUsage = false } = {},
): void {
  const { streamId, conversationId: id, messages, tier } = request;
  if (!isModelTier(tier)) throw new Error("Choose a tier for the assistant.");
  if (typeof streamId !== "string" || typeof id !== "string" || !Array.isArray(messages)) {
    throw new Error("A chat request needs a stream id, a conversation id and a list of messages.");
  }
  const store = (messages: ChatMessage[]) =>
    workspace.db.saveConversation({ id, video: request.video ?? null, model: tier, messages });
  store(messages);
  const plan = workspace.db.getPlan(id);
  const changed =
    (latestUserText(messages) && closeFinishedPlan(plan)) || resumePlan(plan, promptIdOf(messages));
  if (changed) {
    workspace.db.savePlan(changed);
    page.planChanged(changed);
  }

  const key = keyOf(workspace, id);
  const controller = new AbortController();
  const readFiles = conversations.get(key)?.readFiles ?? new Map();
  conversations.set(key, { readFiles, newest: controller });
  const save = (messages: ChatMessage[]) => {
    if (conversations.get(key)?.newest === controller && !workspace.closed) store(messages);
  };
  const ended = run({ workspace, request, page, signal: controller.signal, readFiles, printsUsage, save });
  const turn = { workspace, request, controller, ended };
  running.add(turn);
  const abort = () => controller.abort();
  page.signal.addEventListener("abort", abort);
  void ended.finally(() => {
    running.delete(turn);
    page.signal.removeEventListener("abort", abort);
  });
}

async function run(turn: Turn): Promise<void> {
  let failure: string | null = null;
  try {
    const { runTurn } = await import("./turn.ts"); // With the model client, the tools and their prose.
    await runTurn(turn);
  } catch (error) {
    if (!turn.signal.aborted) failure = errorText(error);
  }
  if (turn.signal.aborted) interruptPlan(turn);
  if (failure !== null) turn.page.chunk({ type: "error", errorText: failure });
  turn.page.end(failure);
}

function interruptPlan({ workspace, request }: Turn): void {
  const plan = workspace.closed ? null : workspace.db.getPlan(request.conversationId);
  if (plan?.status !== "active" || plan.interrupted) return;
  workspace.db.savePlan({ ...plan, interrupted: promptIdOf(request.messages) ?? true });
}

const promptIdOf = (messages: readonly ChatMessage[]) => messages.findLast(({ role }) => role === "user")?.id;

/** Resolves when the turns have saved what they had, and ended. */
async function abortTurns(isMeant: (turn: RunningTurn) => boolean): Promise<void> {
  const turns = [...running].filter(isMeant);
  for (const { controller } of turns) controller.abort();
  await Promise.all(turns.map(({ ended }) => ended));
}

export const abortChat = (streamId: string) => abortTurns(({ request }) => request.streamId === streamId);

/** Of one workspace, or of all. */
export const abortChats = (workspace?: Workspace) =>
  abortTurns((turn) => !workspace || turn.workspace === workspace);

/** A turn that still runs in it is stopped, and saves nothing. */
export function deleteConversation(workspace: Workspace, id: string): Promise<void> {
  workspace.db.deleteConversation(id);
  conversations.delete(keyOf(workspace, id));
  return abortTurns((turn) => turn.workspace === workspace && turn.request.conversationId === id);
}
