import { desktop } from "./desktop.ts";

const DEEP_LINK_SCHEME = "ostrel";

/**
 * Makes the app this person's program for its own links. Every link, like every further start, brings the app to
 * the front; `onOpen` gets the link's path.
 */
export function registerDeepLinks(onOpen: (path: string) => void): void {
  const { app } = desktop();
  app.onSecondStart(focusApp);
  app.onOpenUrl((link) => {
    const path = pathOf(link);
    if (path === null) return;
    focusApp();
    onOpen(path);
  });
  app.handleLinks(DEEP_LINK_SCHEME).catch((error) => {
    console.warn(`Couldn't become the program for ${DEEP_LINK_SCHEME} links`, error);
  });
}

function focusApp(): void {
  const { windows } = desktop();
  (windows.focused() ?? windows.all()[0])?.focus();
}

/** "ostrel://open/this/" leads to "/open/this"; null for anything that isn't a link of the app. */
function pathOf(link: string): string | null {
  const url = URL.parse(link);
  if (url?.protocol !== `${DEEP_LINK_SCHEME}:`) return null;
  return `/${url.host}${url.pathname}`.replace(/\/+$/, "") || "/";
}
