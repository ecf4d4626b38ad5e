import type { AccountStatus } from "../../shared/app/account.ts";
import { appState } from "../workspace/index.ts";
import { accountStatus, current, identityOf, LEGAL_VERSION, SIGN_IN_MESSAGE, write } from "./account.ts";
import { call } from "./requests.ts";

/** Counts from now on, whether or not the service hears of it yet. */
export async function acceptTerms(): Promise<AccountStatus> {
  const account = current();
  if (!account) throw new Error(SIGN_IN_MESSAGE);
  appState.setAcceptedTerms({
    account: identityOf(account),
    version: account.termsVersion ?? LEGAL_VERSION,
    acceptedAt: new Date().toISOString(),
    reported: false,
  });
  await write({ ...account, needsTerms: false });
  await reportTerms();
  return accountStatus();
}

let reporting: Promise<void> | undefined;

/** Tells the service of an acceptance that it hasn't heard of. What fails is tried again another time. */
export const reportTerms = (): Promise<void> =>
  (reporting ??= sendTerms().finally(() => {
    reporting = undefined;
  }));

async function sendTerms(): Promise<void> {
  try {
    const account = current();
    const accepted = account && appState.getAcceptedTerms(identityOf(account));
    if (!accepted || accepted.reported) return;
    const { version, acceptedAt } = accepted;
    const reply = await call("/api/v1/me/terms", { json: { version, acceptedAt }, auth: true });
    // Meanwhile somebody else may have signed in, and accepted.
    if (current()?.key !== account.key) return;
    appState.setAcceptedTerms({ ...accepted, reported: true });
    await storeTermsStatus(reply);
  } catch (error) {
    console.warn("Couldn't report terms acceptance yet", error);
  }
}

/** Takes over what the service says of the signed-in account's terms. */
async function storeTermsStatus(reply: Record<string, unknown>): Promise<void> {
  const account = current();
  const { needsTerms } = reply;
  if (!account || typeof needsTerms !== "boolean") return;
  const termsVersion = typeof reply.termsVersion === "string" ? reply.termsVersion : account.termsVersion;
  if (needsTerms === account.needsTerms && termsVersion === account.termsVersion) return;
  await write({ ...account, needsTerms, termsVersion });
}
