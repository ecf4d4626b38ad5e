import type { AppWindow, Desktop, WindowOptions } from "../../platform/contract.ts";
import { appState } from "../workspace/index.ts";
import { send } from "./events.ts";
import { centred, LAYOUTS, type WindowLayout } from "./placing.ts";

const BACKGROUNDS = { light: "#FFFFFF", dark: "#150510" } as const;

/** The main windows, any number of them, and the one About window. */
export class AppWindows {
  readonly #desktop: Desktop;
  readonly #main = new Set<AppWindow>();
  readonly #layouts = new WeakMap<AppWindow, WindowLayout>();
  /** Settles once the window's page has drawn itself, and so listens to events. */
  readonly #drawn = new WeakMap<AppWindow, PromiseWithResolvers<void>>();
  #about: AppWindow | undefined;

  constructor(desktop: Desktop) {
    this.#desktop = desktop;
  }

  createAppWindow(): AppWindow {
    const window = this.open({
      title: "Ostrel",
      size: LAYOUTS.welcome,
      minimumSize: { width: 760, height: 520 },
    });
    this.#main.add(window);
    this.#layouts.set(window, "welcome");
    this.#drawn.set(window, Promise.withResolvers());
    window.on("close", () => this.#main.delete(window));
    return window;
  }

  openAboutWindow(): void {
    if (this.#about) return this.#about.focus();
    const { windows, screen } = this.#desktop;
    const near = windows.focused() ?? windows.all()[0];
    const { x, y, ...size } = centred({ width: 920, height: 640 }, screen.workArea(near?.bounds));
    const about = this.open({
      hash: "about",
      title: "About Ostrel",
      size,
      position: { x, y },
      minimumSize: { width: 820, height: 580 },
      maximisable: false,
      fullScreenable: false,
    });
    this.#about = about;
    about.on("close", () => (this.#about = undefined));
  }

  /** Any window of the app, in the colour of its theme. Links to the web open in the person's browser. */
  open(options: WindowOptions): AppWindow {
    const background = BACKGROUNDS[this.#isDarkTheme() ? "dark" : "light"];
    const window = this.#desktop.windows.open({ background, ...options });
    window.on("page-gone", () => window.reload());
    window.onLink((url) => {
      if (!url.startsWith("https://")) return;
      this.#desktop.opener.openUrl(url).catch((error) => console.error("[windows] link", error));
    });
    return window;
  }

  /** The focused main window, else the one that was opened first. */
  mainWindow(): AppWindow | undefined {
    const focused = this.#desktop.windows.focused();
    return focused && this.#main.has(focused) ? focused : this.#main.values().next().value;
  }

  /** The window that a menu command acts on. A main window is opened when there is none. */
  menuWindow({ focus }: { focus: boolean }): AppWindow {
    const window = this.mainWindow() ?? this.createAppWindow();
    if (focus) window.focus();
    return window;
  }

  firstRender(window: AppWindow): void {
    this.#drawn.get(window)?.resolve();
  }

  /** Has a main window's page show something, as soon as the page is there. */
  askPage(window: AppWindow, what: "app:openSettings" | "app:commandMenu"): void {
    void this.#drawn.get(window)?.promise.then(() => send(window, what, undefined));
  }

  /** Asking again for the layout that a window has leaves it as the person has sized it since. */
  setWindowLayout(window: AppWindow, layout: WindowLayout): void {
    if (this.#layouts.get(window) === layout) return;
    this.#layouts.set(window, layout);
    if (window.state === "fullscreen" || window.state === "maximised") return;
    window.setBounds(centred(LAYOUTS[layout], this.#desktop.screen.workArea(window.bounds)));
  }

  #isDarkTheme(): boolean {
    const { theme } = appState.getSettings();
    return theme === "dark" || (theme === "system" && this.#desktop.theme.prefersDark);
  }
}
