/*
 * Signs people in with a code sent to their e-mail address, and serves what they can do with the
 * key they get for it. The first table works without a key; the second needs a visit that already
 * carries the key and its holder's address. All lasting state is in the accounts object.
 */
import type { Routes, SignedInVisit } from "./routes.ts";

export const signIn: Routes = {
  async "POST /api/v1/auth/send-code"({ request, accounts }) {
    const email = addressOf((await request.json()).email);
    if (!email.includes("@")) return refuse("invalid_email", "Enter a valid e-mail address.");
    console.log(`[local-service] The sign-in code for ${email} is ${accounts.sendCode(email)}`);
    return Response.json({ sent: true });
  },

  async "POST /api/v1/auth/verify"({ request, accounts }) {
    const { email: typed, code } = await request.json();
    const email = addressOf(typed);
    // Redeeming comes first, so no key is issued for a wrong code. String() lets a code sent as a
    // number pass too.
    if (!accounts.redeem(email, String(code).trim()))
      return refuse(
        "invalid_code",
        "That code isn't right, or it has expired. Check it, or ask for a new one.",
      );
    return Response.json({
      key: accounts.issueKey(email),
      email,
      needsTerms: accounts.needsTerms(email),
      termsVersion: accounts.termsVersion,
    });
  },
};

export const account: Routes<SignedInVisit> = {
  "POST /api/v1/sign-out"({ accounts, key }) {
    accounts.revoke(key);
    return Response.json({});
  },

  async "POST /api/v1/me/terms"({ request, accounts, email }) {
    accounts.acceptTerms(email, (await request.json()).version);
    return Response.json({ needsTerms: accounts.needsTerms(email), termsVersion: accounts.termsVersion });
  },

  async "POST /api/v1/web-session"({ request, url, accounts, email }) {
    // The link leads to the page that enters the session, on the same host that the request used.
    const link = new URL(`/web-session/${accounts.openSession(email)}`, url);
    link.searchParams.set("next", (await request.json()).next);
    return Response.json({ url: link.href });
  },
};

/**
 * Both sign-in steps use this, so capitals and outer spaces don't matter. A missing address
 * becomes "undefined", which has no "@".
 */
const addressOf = (typed: unknown): string => String(typed).trim().toLowerCase();

const refuse = (code: string, message: string): Response =>
  Response.json({ error: { code, message } }, { status: 400 });
