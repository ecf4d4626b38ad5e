import { expect, test } from "vitest";
import { classifyAssistantError } from "./error-report.ts";

test.each([
  ["Sign in to Ostrel to use AI features.", "SIGNED_OUT"],
  ["Your sign-in has expired (403).", "SIGNED_OUT"],
  ["Your account is turned off: forbidden.", "ACCOUNT_DISABLED"],
  ["The AI service is busy. Network timeout.", "RATE_LIMITED"],
  ["We couldn’t check your account.", "SERVICE_UNAVAILABLE"],
  ["Forbidden, then timed out", "AUTH_ERROR"],
  ["Status 429.", "RATE_LIMITED"],
  ["Status 4290.", "MODEL_ERROR"],
  ["The socket timed out", "TIMEOUT"],
  ["Can't reach Ostrel at http://localhost. Check your connection and try again.", "NETWORK_ERROR"],
  ["read ECONNRESET", "NETWORK_ERROR"],
])("%s is %s", (message, type) => expect(classifyAssistantError(message)).toBe(type));
