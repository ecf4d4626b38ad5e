/**
 * The assistant: its turns (`turn`), what it is told (`prompt`, `procedures`) and can do (`tools`), its plans, and
 * the review of what it or another program has changed (`reviews`). The model client and the tools load on first use.
 */
import type { Tools } from "./tools/index.ts";
import type { ToolContext } from "./tools/tool.ts";

export { isReportFile, submitErrorReport } from "./error-reports.ts";
export { assistantHooks } from "./hooks.ts";
export { suggestNextSteps } from "./next-steps.ts";
export { cancelPlanByUser } from "./plans.ts";
export { PROCEDURES } from "./procedures/procedures.ts";
export { ENGINE_EXPORTS, PRACTICE_IDS, practiceGuideText, type PracticeId } from "./prompt/guides.ts";
export { noteDeleted, noteReplaced } from "./reviews/recording.ts";
export { keepStage, listReviews, resolveHunk, reviewDiff } from "./reviews/reviews.ts";
export { acceptUndo, bringBack, keepReview, undoReview, undoSteps } from "./reviews/undo.ts";
export type { Tools } from "./tools/index.ts";
export type { Tool } from "./tools/tool.ts";
export { abortChat, deleteConversation, startChat } from "./turn/chats.ts";

/** A new set of tools, with a write gate of its own. Parse a tool's input with its `inputSchema` before `execute`. */
export const createTools = async (context: ToolContext): Promise<Tools> =>
  (await import("./tools/index.ts")).createTools(context);
