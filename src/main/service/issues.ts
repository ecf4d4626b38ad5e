import { fieldsOf } from "../../shared/base/objects.ts";
import {
  ACCOUNT_ACTION_LABELS,
  ACCOUNT_ISSUE_CODES,
  ACCOUNT_ISSUE_TITLES,
  type AccountAction,
  type AccountIssue,
  type AccountIssueCode,
} from "../../shared/app/account.ts";

/** What the body of a failed answer says about the account; null when it is about something else. */
export function parseAccountIssue(body: unknown): AccountIssue | null {
  const error = fieldsOf(fieldsOf(body).error);
  const code = error.code as AccountIssueCode;
  if (!ACCOUNT_ISSUE_CODES.includes(code)) return null;
  return {
    code,
    message: typeof error.message === "string" ? error.message : ACCOUNT_ISSUE_TITLES[code],
    actions: Array.isArray(error.actions) ? error.actions.filter(isAction) : [],
    details: fieldsOf(error.details),
  };
}

const isAction = (value: unknown): value is AccountAction =>
  typeof value === "string" && Object.hasOwn(ACCOUNT_ACTION_LABELS, value);
