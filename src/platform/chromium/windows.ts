/*
 * Keeps the app's open windows and the one browser that they share. Each window gets the same host
 * object: through it, it obtains the browser, and its page's requests and messages come back to
 * the one request handler or to the listeners for a name. The browser is started on the first
 * demand, which `prepare` can make early, and again on the next demand after a failed start or a
 * crash. Disposal refuses new windows first, then closes the open ones, then ends the browser.
 */
import { setTimeout as wait } from "node:timers/promises";
import { Listeners, NamedListeners } from "../../shared/base/listeners.ts";
import type {
  AppWindow,
  PageRequest,
  PermissionRequest,
  Unsubscribe,
  WindowOptions,
  Windows,
} from "../contract.ts";
import type { AppPages } from "../os/index.ts";
import type { Transport } from "../transport/index.ts";
import { Browser, type BrowserOptions } from "./browser.ts";
import type { Session } from "./devtools.ts";
import { applyPermissions } from "./permissions.ts";
import { ChromiumWindow, type WindowHost } from "./window.ts";

/** After this long the browser ends with whatever is still open. */
const CLOSE_ALL_MS = 7000;

export interface ChromiumWindowsOptions extends Omit<BrowserOptions, "resolverRules"> {
  transport: Pick<Transport, "link" | "pageOrigin" | "resolverRules">;
  preload: string;
}

/** The app's windows, in a browser that starts with the first of them and ends when this is disposed of. */
export class ChromiumWindows implements Windows, AppPages, AsyncDisposable {
  readonly #options: ChromiumWindowsOptions;
  readonly #host: WindowHost;
  readonly #windows = new Map<number, ChromiumWindow>();
  readonly #opened = new Listeners<[AppWindow]>();
  readonly #allClosed = new Listeners();
  /**
   * The host holds this same array, so scripts must be pushed into it; a new array here would
   * never reach the windows.
   */
  readonly #pageScripts: string[] = [];
  readonly #messages = new NamedListeners<string, [window: AppWindow, payload: string]>();
  #request: ((request: PageRequest, args: unknown[]) => unknown) | undefined;
  #permits: (request: PermissionRequest) => boolean = () => false;
  /**
   * Holds the promise, not the browser, so that callers who ask during a start share that start.
   */
  #browser: Promise<Browser> | undefined;
  #lastId = 0;
  #disposed = false;

  constructor(options: ChromiumWindowsOptions) {
    this.#options = options;
    this.#host = {
      transport: options.transport,
      preload: options.preload,
      pageScripts: this.#pageScripts,
      messageNames: { [Symbol.iterator]: () => this.#messages.names() },
      browser: () => (this.#browser ??= this.#startBrowser()),
      onRequest: (request, args) => {
        if (!this.#request) throw new Error("The app isn't ready for requests yet.");
        return this.#request(request, args);
      },
      onPageMessage: (window, name, payload) => {
        this.#messages.emit(name, window, payload);
      },
      onFocused: (focused) => {
        for (const window of this.#windows.values()) if (window !== focused) window.setFocused(false);
      },
    };
  }

  get pageOrigin(): string {
    return this.#options.transport.pageOrigin;
  }

  prepare(): void {
    this.#host.browser().catch(() => {}); // the window that needs it tries again, and tells
  }

  open(options: WindowOptions): AppWindow {
    if (this.#disposed) throw new Error("The app is ending and opens no more windows.");
    const window = new ChromiumWindow(++this.#lastId, options, this.#host);
    this.#windows.set(window.id, window);
    // The window leaves the map before the emptiness check, so closing the last of two windows
    // emits and closing the first doesn't.
    window.on("closed", () => {
      this.#windows.delete(window.id);
      if (this.#windows.size === 0) this.#allClosed.emit();
    });
    this.#opened.emit(window);
    return window;
  }

  all(): ChromiumWindow[] {
    return [...this.#windows.values()].filter((window) => !window.closed);
  }

  focused(): AppWindow | undefined {
    return this.all().find((window) => window.focused);
  }

  /**
   * Unlike `all`, this still finds a window that counts as closed but whose "closed" event is yet
   * to come.
   */
  byId(id: number): AppWindow | undefined {
    return this.#windows.get(id);
  }

  onOpened(listener: (window: AppWindow) => void): Unsubscribe {
    return this.#opened.subscribe(listener);
  }

  onAllClosed(listener: () => void): Unsubscribe {
    return this.#allClosed.subscribe(listener);
  }

  onRequest(handler: (request: PageRequest, args: unknown[]) => unknown): Unsubscribe {
    this.#request = handler;
    return () => {
      // A late unsubscribe must not remove a handler that has since replaced this one.
      if (this.#request === handler) this.#request = undefined;
    };
  }

  setPermissionHandler(handler: (request: PermissionRequest) => boolean): void {
    this.#permits = handler;
    // A browser that starts later reads the handler in `#startBrowser`; only one already started
    // or starting needs this.
    void this.#browser?.then((browser) => this.#applyPermissions(browser)).catch(() => {});
  }

  /** Scripts take effect in windows that are opened from then on. */
  addPageScript(source: string): void {
    this.#pageScripts.push(source);
  }

  onPageMessage(name: string, listener: (window: AppWindow, payload: string) => void): Unsubscribe {
    return this.#messages.subscribe(name, listener);
  }

  sessionOf(window: AppWindow): Session | undefined {
    return this.#windows.get(window.id)?.session;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#disposed = true;
    const closed = Promise.all([...this.#windows.values()].map((window) => window.close()));
    const late = new AbortController();
    await Promise.race([closed, wait(CLOSE_ALL_MS, undefined, { signal: late.signal }).catch(() => {})]);
    // Ends the timer, which would otherwise keep the process alive for up to 7 seconds after the
    // windows have closed.
    late.abort();
    // Waits for a start still under way, so that its browser is closed too; a failed start leaves
    // nothing to close.
    await (await this.#browser?.catch(() => undefined))?.close();
  }

  async #startBrowser(): Promise<Browser> {
    try {
      const browser = await Browser.start({
        ...this.#options,
        resolverRules: this.#options.transport.resolverRules,
      });
      // A browser that has crashed is replaced with the next window.
      void browser.ended.then(() => {
        this.#browser = undefined;
        if (this.#disposed) return;
        console.error("[windows] the browser has ended unexpectedly, with all windows");
        // Sets only the code for a later exit; the process goes on.
        process.exitCode = 1;
      });
      // Awaited before the browser is handed out, so no window gets it without the permissions
      // applied.
      await this.#applyPermissions(browser);
      return browser;
    } catch (error) {
      this.#browser = undefined;
      throw error;
    }
  }

  #applyPermissions(browser: Browser): Promise<void> {
    return applyPermissions(browser.session, this.pageOrigin, this.#permits);
  }
}
