import type { AccountStatus } from "../../shared/app/account.ts";
import { isText } from "../../shared/base/objects.ts";
import { accountStatus, current, write } from "./account.ts";
import { serviceUrl } from "./address.ts";
import { call, UNEXPECTED_RESPONSE } from "./requests.ts";
import { reportTerms } from "./terms.ts";

/** Has the service send a one-time code to the address. */
export const sendCode = (email: string): Promise<unknown> =>
  call("/api/v1/auth/send-code", { json: { email, source: "app" } });

export async function verifyCode(email: string, code: string): Promise<AccountStatus> {
  const issuer = serviceUrl();
  const reply = await call("/api/v1/auth/verify", { json: { email, code } });
  const { key, needsTerms, termsVersion } = reply;
  if (!isText(key) || !isText(reply.email)) throw new Error(UNEXPECTED_RESPONSE);
  await write({
    key,
    email: reply.email,
    serviceUrl: issuer,
    needsTerms: typeof needsTerms === "boolean" ? needsTerms : undefined,
    termsVersion: isText(termsVersion) ? termsVersion : undefined,
  });
  void reportTerms();
  return accountStatus();
}

/** Always signs out here, whether or not the service hears of it. */
export async function signOut(): Promise<AccountStatus> {
  if (current()) await call("/api/v1/sign-out", { method: "POST", auth: true }).catch(() => {});
  await write(null);
  return accountStatus();
}
