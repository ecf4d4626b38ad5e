/**
 * Stands in for the assistant's model when no turn is scripted: it does the stage that the prompt names with the
 * app's real tools, always in the same way. Like a model it remembers nothing, so each request replays the routine
 * over the results that the turn has so far.
 */
import { lastText, wholeAnswer, type LanguageRequest, type MessagePart } from "../gateway/wire.ts";
import { reply, toolCall } from "./replies.ts";
import { STAGE_ROUTINES, type Routine } from "./stages.ts";

const STAND_IN = "I'm the local service's stand-in, and no AI: I follow one fixed routine for each stage.";

export function followRoutine(asked: LanguageRequest): Response | undefined {
  if (!asked.streaming) return undefined;
  const turn = asked.prompt.slice(asked.prompt.findLastIndex(({ role }) => role === "user"));
  const results = turn.flatMap(({ role, content }) => (role === "tool" ? (content as MessagePart[]) : []));
  const routine = routineFor(asked);
  let step = routine.next();
  for (const { toolName, output } of results) {
    const refusal = refusalIn(output);
    if (refusal) return reply(`I couldn't go on: \`${toolName}\` was refused. ${refusal}`)();
    if (!step.done) step = routine.next(output.value);
  }
  return reply(...(results.length === 0 ? [`${STAND_IN}\n\n`] : []), step.value)();
}

function* routineFor(asked: LanguageRequest): Routine<string> {
  const [state, words] = [lastText(asked, "system"), lastText(asked, "user")];
  if (words.startsWith("[System reminder")) {
    yield toolCall("update_plan", { status: "cancelled" });
    return "I've cancelled the plan.";
  }
  const [, video] = /^Focused video: ".*" \((.+)\)\.$/m.exec(state) ?? [];
  const stage = /^Production stage: (\w+)\./m.exec(state)?.[1]!.toLowerCase();
  const doStage = stage && STAGE_ROUTINES[stage];
  if (!video || !doStage) return "Create or open a video, and I'll work on its current stage.";
  const summary = yield* doStage({ video, words, state });
  yield toolCall("request_approval", { video, stage, summary });
  return stage === "video"
    ? "Play it on the Video tab. When you're happy with it, approve it and render it."
    : `Look over the ${stage}, and approve it when you're happy. Then send me any message for the next stage.`;
}

/** Why a call failed, was declined, or did only a part of its work. */
function refusalIn({ type, value }: { type: string; value?: any }): string | undefined {
  if (type === "execution-denied") return "You declined it.";
  if (type === "error-text") return value;
  if (value?.ok !== false) return value?.error;
  const faults: any[] = value.failed ?? value.errors ?? value.problems;
  return faults.map((fault) => fault.error ?? fault.message ?? fault).join(" ");
}

/** Answers the choice of procedures: those of other stages end, and none begins. */
export function endProcedures(asked: LanguageRequest): Response | undefined {
  const question = lastText(asked, "user");
  const stage = /^Open tab: .* Production stage: (\w+)\.$/m.exec(question)?.[1];
  if (!stage) return undefined;
  const procedures = [...question.matchAll(/^- ([\w-]+): .*\n(?: {2}.*\n)* {2}Usual stage: (.*)$/gm)]
    .filter(([, , stages]) => !stages!.includes(stage))
    .map(([, id]) => ({ id, relevance: "none" }));
  return wholeAnswer({ type: "text", text: JSON.stringify({ procedures }) });
}

/** Answers a side call for structured output with nothing in each of its lists. */
export function emptyLists({ responseFormat }: LanguageRequest): Response | undefined {
  if (responseFormat?.type !== "json") return undefined;
  const lists = Object.keys(responseFormat.schema?.properties ?? {}).map((name) => [name, []]);
  return wholeAnswer({ type: "text", text: JSON.stringify(Object.fromEntries(lists)) });
}
