import { serviceEndpoint, serviceUrl } from "./address.ts";
import { desktop } from "./desktop.ts";
import { call } from "./requests.ts";

/** Opens a page that everybody may see, such as "/terms". */
export async function openPublicPage(pathname: string): Promise<void> {
  if (!/^\/[a-z0-9/-]*$/i.test(pathname)) throw new Error("Unknown page.");
  await desktop().opener.openUrl(serviceEndpoint(pathname));
}

/** Opens a page of the account, signed in. */
export async function openWebPage(pathname: string): Promise<void> {
  const next = /^\/(?!\/)/.test(pathname) ? pathname : "/account";
  const { origin } = new URL(serviceUrl());
  const reply = await call("/api/v1/web-session", { json: { next }, auth: true });
  const url = new URL(reply.url as string);
  if (url.origin !== origin) throw new Error("The service returned an unexpected link.");
  await desktop().opener.openUrl(url.href);
}
