import { setTimeout as wait } from "node:timers/promises";
import type { AppWindow, Bounds, Size, WindowOptions } from "../contract.ts";
import type { BrowserPage } from "./browser.ts";
import type { CommandParams, CommandResult, Session } from "./devtools.ts";

type State = AppWindow["state"];
type ChromiumBounds = CommandResult<"Browser.getWindowBounds">["bounds"];

const STATES = {
  normal: "normal",
  minimised: "minimized",
  maximised: "maximized",
  fullscreen: "fullscreen",
} as const satisfies Record<State, ChromiumBounds["windowState"]>;

/** Wayland lets no program move its windows. One that grew from where it stands would reach beyond the screen. */
const staysInPlace = () =>
  process.platform === "linux" && !process.env.DISPLAY && Boolean(process.env.WAYLAND_DISPLAY);

/** A person who drags a window's edge is left alone until it rests. */
const REST_MS = 200;

/**
 * Where a window stands and how large it is. The browser knows no smallest size and no fixed one: a window that a
 * person drags beyond its rules is set back once it rests.
 */
export class WindowFrame {
  readonly #rules: WindowOptions;
  readonly #onChanged: () => void;
  #bounds: Bounds;
  /** The size that the app gave the window. */
  #asked: Size;
  #state: State = "normal";
  #work: Promise<unknown>;
  #window: (BrowserPage & { browser: Session; id: number }) | undefined;
  #rest: NodeJS.Timeout | undefined;

  /** `opened` returns the page whose window this is, once there is one; changes asked for earlier wait for it. */
  constructor(
    rules: WindowOptions,
    opened: Promise<BrowserPage & { browser: Session }>,
    onChanged: () => void,
  ) {
    this.#rules = rules;
    this.#onChanged = onChanged;
    this.#bounds = { x: 0, y: 0, ...rules.position, ...rules.size };
    this.#asked = rules.size;
    this.#work = opened.then(async (page) => {
      const { windowId } = await page.browser.send("Browser.getWindowForTarget", page);
      this.#window = { ...page, id: windowId };
    });
    this.setBounds({ ...rules.size, ...rules.position });
  }

  get bounds(): Bounds {
    return this.#bounds;
  }
  get state(): State {
    return this.#state;
  }

  setBounds(bounds: Partial<Bounds>): void {
    const { x: left, y: top, width, height } = { ...this.#bounds, ...bounds };
    const grows = width > this.#bounds.width || height > this.#bounds.height;
    if (grows && staysInPlace()) return this.setState("maximised");
    this.#asked = { width, height };
    this.#bounds = { x: left, y: top, width, height };
    const place = bounds.x === undefined && bounds.y === undefined ? {} : { left, top };
    this.#enqueue(async () => {
      // The browser moves and sizes a window in its normal state only.
      if (this.#state !== "normal") await this.#restore();
      await this.#set({ ...place, width, height });
    });
  }

  setState(state: State): void {
    this.#enqueue(async () => {
      // From one special state to another the way leads over the normal one.
      if (this.#state !== "normal" && state !== "normal") await this.#restore();
      await this.#set({ windowState: STATES[state] });
    });
  }

  /** Something has moved the window, or may have. */
  look(): void {
    this.#enqueue(() => this.#read());
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => this.#enqueue(() => this.#keepRules()), REST_MS);
  }

  /** Settles when everything asked for so far has been done. */
  settled(): Promise<unknown> {
    return this.#work;
  }

  close(): void {
    clearTimeout(this.#rest);
    this.#window = undefined;
  }

  #enqueue(work: () => Promise<void>): void {
    this.#work = this.#work.then(work).catch((error: unknown) => {
      if (this.#window) console.error("[windows] a window can't be changed", error);
    });
  }

  async #set(bounds: CommandParams<"Browser.setWindowBounds">[0]["bounds"]): Promise<void> {
    if (!this.#window) return;
    await this.#window.browser.send("Browser.setWindowBounds", { windowId: this.#window.id, bounds });
    await this.#read();
  }

  async #restore(): Promise<void> {
    await this.#set({ windowState: "normal" });
    // The system's window manager takes its time, and would mix this up with what comes next.
    await wait(REST_MS);
  }

  async #read(): Promise<void> {
    if (!this.#window) return;
    const { bounds } = await this.#window.browser.send("Browser.getWindowBounds", {
      windowId: this.#window.id,
    });
    const { left: x = 0, top: y = 0, width = 0, height = 0 } = bounds;
    const state =
      (Object.keys(STATES) as State[]).find((name) => STATES[name] === bounds.windowState) ?? "normal";
    const old = { ...this.#bounds, state: this.#state };
    // A minimised window comes back to where it was.
    if (state !== "minimised") this.#bounds = { x, y, width, height };
    this.#state = state;
    // Without a screen the browser's windows have a bar for tabs; the page gets its room all the same.
    if (this.#window.headless && state !== "minimised") {
      await this.#window.session.send("Emulation.setDeviceMetricsOverride", {
        ...{ width, height, deviceScaleFactor: 1, mobile: false },
      });
    }
    const now = { ...this.#bounds, state };
    if (Object.keys(now).some((key) => now[key as keyof typeof now] !== old[key as keyof typeof now]))
      this.#onChanged();
  }

  async #keepRules(): Promise<void> {
    const { resizable = true, maximisable = true, fullScreenable = true } = this.#rules;
    const forbidden = {
      normal: false,
      minimised: false,
      maximised: !maximisable,
      fullscreen: !fullScreenable,
    };
    if (forbidden[this.#state]) await this.#set({ windowState: "normal" });
    if (this.#state !== "normal") return;
    const { width, height } = this.#bounds;
    const kept = resizable ? this.#allowed({ width, height }) : this.#asked;
    if (kept.width !== width || kept.height !== height) await this.#set(kept);
  }

  /** The app asks for less than the smallest size on a screen without room for that: then this is the smallest. */
  #allowed({ width, height }: Size): Size {
    const { minimumSize = { width: 0, height: 0 } } = this.#rules;
    return {
      width: Math.max(width, Math.min(minimumSize.width, this.#asked.width)),
      height: Math.max(height, Math.min(minimumSize.height, this.#asked.height)),
    };
  }
}
