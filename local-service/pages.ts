/*
 * Answers the browser with small HTML pages, all built by one helper that puts a title into a
 * fixed frame.
 */
import type { Routes } from "./routes.ts";

/** The pages that the app opens in the browser. */
export const pages: Routes = {
  "GET /terms": () => page("Terms and Conditions"),
  "GET /privacy": () => page("Privacy Policy"),
  "GET /ai-usage": () => page("AI Usage Policy"),
  "GET /download": () => page("Download Ostrel"),

  "GET /web-session/*"({ url, accounts }) {
    // The rest of the path is the session's name; without an e-mail address for it, the answer is
    // 410.
    const email = accounts.enterSession(url.pathname.slice("/web-session/".length));
    if (!email) return page("This link has been used already.", 410);
    return page(`${url.searchParams.get("next")}, signed in as ${email}`);
  },
};

const page = (title: string, status = 200): Response => {
  // Part of the title comes from the query, so markup is escaped: "<" becomes "&#60;".
  const text = title.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
  return new Response(
    `<!doctype html><meta charset="utf-8"><title>${text}</title><h1>${text}</h1><p>A page of the local service.</p>`,
    { status, headers: { "content-type": "text/html; charset=utf-8" } },
  );
};
