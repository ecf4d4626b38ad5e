/** The signed-in state as pages receive it. */
export interface AccountStatus {
  signedIn: boolean;
  email: string | null;
  /** The service in use; an account that was issued by another service counts as signed out. */
  serviceUrl: string;
  /** Packaged apps always use the production service. */
  serviceUrlLocked: boolean;
  termsAccepted: boolean;
}

export const ACCOUNT_ISSUE_CODES = [
  "invalid_key",
  "model_not_allowed",
  "rate_limited",
  "ai_unavailable",
  "service_unavailable",
] as const;
export type AccountIssueCode = (typeof ACCOUNT_ISSUE_CODES)[number];

export const ACCOUNT_ISSUE_TITLES: Record<AccountIssueCode, string> = {
  invalid_key: "Sign in again",
  model_not_allowed: "Update Ostrel",
  rate_limited: "The AI service is busy",
  ai_unavailable: "AI is temporarily unavailable",
  service_unavailable: "Couldn't check your account",
};

export const ACCOUNT_ACTION_LABELS = {
  sign_in: "Sign in",
  contact_support: "Contact support",
  update_app: "Update Ostrel",
  retry: "Try again",
} as const;
export type AccountAction = keyof typeof ACCOUNT_ACTION_LABELS;

/** A problem with the account that the service reported. */
export interface AccountIssue {
  code: AccountIssueCode;
  message: string;
  actions: AccountAction[];
  details: Record<string, unknown>;
}

/** How an issue is recognised in an error text that has lost its code; a dot stands for either apostrophe. */
const ISSUE_PHRASES: [RegExp, AccountIssueCode][] = [
  [/sign-in has expired|sign in again/i, "invalid_key"],
  [/model the service doesn.t offer/i, "model_not_allowed"],
  [/ai features are temporarily unavailable/i, "ai_unavailable"],
  [/ai service is busy/i, "rate_limited"],
  [/couldn.t check your account/i, "service_unavailable"],
];

export const accountIssueFromMessage = (message: string): AccountIssueCode | null =>
  ISSUE_PHRASES.find(([phrase]) => phrase.test(message))?.[1] ?? null;
