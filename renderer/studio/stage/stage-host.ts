import type { VideoManifest } from "../../../src/shared/schema/browser.ts";
import {
  STAGE_INIT,
  type HostMessage,
  type PreviewStatusMessage,
  type StageError,
  type StageReply,
  type StageView,
} from "../../../src/shared/stage-protocol.ts";
import type { StudioSnapshot, StudioUpdate } from "../../../src/shared/studio-protocol.ts";
import { Store } from "../../store.ts";
import { StagePlayback } from "./playback.ts";

/** A stage that says nothing for so long has stopped. Milliseconds. */
const HANG_TIMEOUT_MS = 2500;
/** The same until its first frame: on a busy computer, a new page takes long to load and run all components. */
const STARTUP_TIMEOUT_MS = 10_500;
const CHECK_MS = 500;

/** What the stage is to show. */
export interface StageContent {
  /** Its compiled components and all that belongs to them. */
  snapshot: StudioSnapshot;
  manifest: VideoManifest;
  view: StageView;
  muted: boolean;
  loop: boolean;
  dark: boolean;
}

/** What the stage says of its components. */
export interface StageListener {
  onError(error: StageError): void;
  onErrorGone?(error: StageError): void;
  /** A component has loaded without an error. */
  onModuleOk?(module: string): void;
  onHang?(module: string | undefined): void;
}

export interface StageState {
  /** Every start has a frame of its own. */
  generation: number;
  /** The stage has stopped, perhaps over the component that changed last. */
  hang: { module: string | undefined } | null;
  status: Omit<PreviewStatusMessage, "type">;
}

const PREPARING = { state: "loading", message: "Preparing preview…" } as const;

/**
 * This end of a framed stage page. The stage is told nothing before it says that it is ready; it then gets all that
 * it is to show, and from there on only what changes.
 *
 * A component in an endless loop stops the whole stage page, which nobody can see from outside. So the page sends
 * signs of life, and when they stop, its frame is taken away.
 */
export class StageHost extends Store<StageState> {
  readonly playback: StagePlayback;
  readonly #listener: StageListener;
  #content: StageContent | null = null;
  #port: MessagePort | null = null;
  #isReady = false;
  #lastFrame = 0;
  #lastSign = performance.now();
  #timeout = STARTUP_TIMEOUT_MS;
  /** The component that came first in the last update that brought any. */
  #lastChanged: string | undefined;
  /** Components that the stage doesn't run, because it has stopped with them. A new build has another chance. */
  #disabled: string[] = [];

  constructor(listener: StageListener) {
    super({ generation: 0, hang: null, status: PREPARING });
    this.#listener = listener;
    this.playback = new StagePlayback(this.send);
  }

  /** Watches the stage; returns a function that ends that. */
  start(): () => void {
    let lastCheck = performance.now();
    const timer = setInterval(() => {
      const now = performance.now();
      // While this page doesn't run itself, as when the computer sleeps, it hears nobody.
      const isAwake = !document.hidden && now - lastCheck < 3 * CHECK_MS;
      lastCheck = now;
      if (!isAwake) this.#lastSign = Math.max(this.#lastSign, now);
      else if (now - this.#lastSign > this.#timeout && !this.state.hang) this.#declareHung();
    }, CHECK_MS);
    const onVisibility = () => {
      this.#lastSign = Math.max(this.#lastSign, performance.now());
    };
    document.addEventListener("visibilitychange", onVisibility);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", onVisibility);
      this.#disconnect();
    };
  }

  /** A stage page has loaded in its frame. */
  connect(frame: Window): void {
    this.#disconnect();
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }: MessageEvent<StageReply>) => this.#receive(data);
    this.#port = port1;
    this.#expectStart();
    // Its sandbox gives the page no origin to name.
    frame.postMessage({ type: STAGE_INIT }, "*", [port2]);
  }

  #expectStart(): void {
    this.#lastSign = performance.now();
    this.#timeout = STARTUP_TIMEOUT_MS;
  }

  #disconnect(): void {
    this.#isReady = false;
    this.#port?.close();
    this.#port = null;
  }

  /** Lost while the stage isn't ready. */
  readonly send = (message: HostMessage): void => {
    if (this.#isReady) this.#port?.postMessage(message);
  };

  // ── What the stage says ───────────────────────────────────────────────────────────────────────────────

  #receive(message: StageReply): void {
    this.#lastSign = performance.now();
    switch (message.type) {
      case "ready":
        return this.#load();
      case "frame":
        this.#lastFrame = message.frame;
        this.#timeout = HANG_TIMEOUT_MS;
        return this.playback.report(message);
      case "error":
        return this.#listener.onError(message.error);
      case "errorGone":
        return this.#listener.onErrorGone?.(message.error);
      case "moduleOk":
        return this.#listener.onModuleOk?.(message.module);
      case "previewStatus":
        return this.set({ ...this.state, status: { state: message.state, message: message.message } });
    }
  }

  #load(): void {
    if (!this.#content) return;
    this.#isReady = true;
    this.playback.restart();
    const { snapshot, manifest, view, muted, loop, dark } = this.#content;
    const { componentMap, modules, assetBase, assetVersion, backgrounds } = snapshot;
    this.send({
      type: "load",
      ...{ manifest, componentMap, modules, assetBase, assetVersion, view, backgrounds },
      frame: this.#lastFrame,
      disabledModules: this.#disabled,
    });
    this.send({ type: "setMuted", muted });
    this.send({ type: "setLoop", loop });
    this.send({ type: "setTheme", dark });
  }

  #declareHung(): void {
    this.#disconnect();
    const module = this.#lastChanged;
    this.set({ ...this.state, hang: { module } });
    this.#listener.onHang?.(module);
  }

  // ── What it is told ───────────────────────────────────────────────────────────────────────────────────

  /** Before the stage's frame is drawn for the first time, and whenever something of it changes. */
  show(content: StageContent): void {
    const before = this.#content;
    this.#content = content;
    const { manifest, view, muted, loop, dark } = content;
    if (manifest !== before?.manifest) this.send({ type: "update", manifest });
    if (view !== before?.view) this.send({ type: "view", view });
    if (muted !== before?.muted) this.send({ type: "setMuted", muted });
    if (loop !== before?.loop) this.send({ type: "setLoop", loop });
    if (dark !== before?.dark) this.send({ type: "setTheme", dark });
  }

  /** The components or what belongs to them have changed; the manifest comes through `show` alone. */
  readonly update = (update: StudioUpdate): void => {
    const { componentMap, modules, removedModules, assetVersion, backgrounds } = update;
    if (modules?.length) {
      this.#lastChanged = modules[0]!.id;
      this.#disabled = this.#disabled.filter((id) => !modules.some((module) => module.id === id));
      const { hang } = this.state;
      if (hang && (!hang.module || modules.some(({ id }) => id === hang.module))) return this.restart();
    }
    const changes = { componentMap, modules, removedModules, assetVersion, backgrounds };
    const known = Object.entries(changes).filter(([, value]) => value !== undefined);
    if (known.length > 0) this.send({ type: "update", ...Object.fromEntries(known) });
  };

  /** Starts another stage page with everything anew, at the same frame. */
  reload(): void {
    this.#disabled = [];
    this.restart();
  }

  /** Starts another stage page, without running a component that stopped the last one. */
  readonly restart = (skip?: string): void => {
    if (skip && !this.#disabled.includes(skip)) this.#disabled = [...this.#disabled, skip];
    this.#disconnect();
    this.#expectStart();
    this.set({ generation: this.state.generation + 1, hang: null, status: PREPARING });
  };
}
