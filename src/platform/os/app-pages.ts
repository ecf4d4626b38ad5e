import type { AppWindow, Unsubscribe } from "../contract.ts";
import type { Session } from "../chromium/devtools.ts";

/** What the desktop needs of the browser's windows beyond the contract: scripts of its own in every app page. */
export interface AppPages {
  /** Runs in each app page's top frame at document start, in a world that the page's scripts can't reach. */
  addPageScript(source: string): void;
  /** Subscribes to what a page script passes to the global function of that name, `name(text)`. */
  onPageMessage(name: string, listener: (window: AppWindow, payload: string) => void): Unsubscribe;
  /** The DevTools session of the window's page; undefined once the window has closed. */
  sessionOf(window: AppWindow): Session | undefined;
}
