import { errorText } from "../../shared/base/errors.ts";

export type FailureCode =
  | "USAGE"
  | "AUTH"
  | "PROTOCOL_MISMATCH"
  | "NOT_FOUND"
  | "STAGE_LOCKED"
  | "NEEDS_CONFIRMATION"
  | "NEEDS_USER"
  | "CHECK_FAILED"
  | "BUSY"
  | "FAILED";

/** How a request fails: a code for the client, a sentence, and a hint at what the agent should do. */
export class AgentFailure extends Error {
  readonly code: FailureCode;
  readonly hint: string | undefined;
  readonly details: unknown;

  constructor(code: FailureCode, message: string, hint?: string, details?: unknown) {
    super(message);
    this.code = code;
    this.hint = hint;
    this.details = details;
  }

  toJSON() {
    const { code, message, hint, details } = this;
    return { code, message, ...(hint && { hint }), ...(details !== undefined && { details }) };
  }
}

const STAGE_WORDING = /is locked until|locked until the|is made from the Media stage|Media is locked/i;
/** Whole words, so that "IMG_4015.mov" and "design in" are no sign-in problems. */
const SIGN_IN_WORDING = /\b(?:sign in|signed in|not signed|401)\b|unauthori[sz]ed/i;

/** Classifies a failure of one of the assistant's tools by its wording. */
export function failureFrom(error: unknown): AgentFailure {
  if (error instanceof AgentFailure) return error;
  const message = errorText(error);
  if (STAGE_WORDING.test(message)) {
    const hint =
      "Run `ostrel status`, finish the current stage, and ask the user to approve it (`ostrel approve-request`).";
    return new AgentFailure("STAGE_LOCKED", message, hint);
  }
  if (SIGN_IN_WORDING.test(message)) {
    return new AgentFailure("AUTH", message, "Ask the user to sign in to Ostrel.");
  }
  return new AgentFailure("FAILED", message);
}
