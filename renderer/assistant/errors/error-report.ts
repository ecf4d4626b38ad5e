import { accountIssueFromMessage, type AccountIssueCode } from "../../../src/shared/app/account.ts";
import type { ErrorReport } from "../../../src/shared/assistant/chat.ts";
import type { Place } from "../presence.ts";

export const ERROR_TYPE_LABELS = {
  SIGNED_OUT: "Signed out",
  AUTH_ERROR: "Not authorised",
  RATE_LIMITED: "Rate limited",
  ACCOUNT_DISABLED: "Account turned off",
  SERVICE_UNAVAILABLE: "Service unavailable",
  TIMEOUT: "Timed out",
  NETWORK_ERROR: "Network problem",
  MODEL_ERROR: "Assistant error",
} as const;
export type AssistantErrorType = keyof typeof ERROR_TYPE_LABELS;

const ISSUE_TYPES: Record<AccountIssueCode, AssistantErrorType> = {
  invalid_key: "SIGNED_OUT",
  model_not_allowed: "AUTH_ERROR",
  rate_limited: "RATE_LIMITED",
  ai_unavailable: "SERVICE_UNAVAILABLE",
  service_unavailable: "SERVICE_UNAVAILABLE",
};

/** The first that matches counts. */
const WORDINGS: [RegExp, AssistantErrorType][] = [
  [/sign in to ostrel/i, "SIGNED_OUT"],
  [/\b40[13]\b|unauthori[sz]ed|forbidden|invalid key/i, "AUTH_ERROR"],
  [/\b429\b|rate limit|too many requests/i, "RATE_LIMITED"],
  [/aborted|timed? ?out/i, "TIMEOUT"],
  [/network|fetch failed|econn|enotfound|socket|can.t reach ostrel/i, "NETWORK_ERROR"],
];

export function classifyAssistantError(message: string): AssistantErrorType {
  const issue = accountIssueFromMessage(message);
  // The service has no code for this one, only the words.
  if (issue !== "invalid_key" && /account is turned off/i.test(message)) return "ACCOUNT_DISABLED";
  if (issue) return ISSUE_TYPES[issue];
  return WORDINGS.find(([wording]) => wording.test(message))?.[1] ?? "MODEL_ERROR";
}

/** What the chat state holder says of an error that has no text of its own. */
const GENERIC_TEXT = "An error occurred.";

export function errorReport(
  text: string,
  known: Place & Pick<ErrorReport, "conversationId" | "tier">,
): ErrorReport {
  const message = text && text !== GENERIC_TEXT ? text : "The assistant couldn't finish that reply.";
  const now = new Date();
  const random = Math.floor(Math.random() * 36 ** 4).toString(36);
  return {
    reference: `qx-err-${now.getTime().toString(36).slice(-4)}${random.padStart(4, "0")}`,
    type: classifyAssistantError(message),
    message,
    at: now.toISOString(),
    ...known,
  };
}
