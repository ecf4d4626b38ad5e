import { ipcErrorMessage } from "../../api.ts";
import { LatestRequest, Store } from "../../store.ts";
import type { NarrationContext } from "../narration.ts";

/** Blank lines part paragraphs; in a text without any, every line is one. */
export function scriptParagraphs(text: string): string[] {
  const blocks = text.trim().split(/\n\s*\n/);
  return (blocks.length > 1 ? blocks : text.split("\n")).map((block) => block.trim()).filter(Boolean);
}

export interface ReadAloudSettings {
  paragraphs: readonly string[];
  /** Goes on with the next paragraph. */
  continuous: boolean;
  outputId: string | undefined;
}

/** Has the system's voice read paragraphs. `playing` is the index of the one being read, also while it is `loading`. */
export class ReadAloud extends Store<{ available: boolean; playing?: number; loading?: boolean }> {
  readonly #context: NarrationContext;
  readonly #audio = new Audio();
  readonly #latest = new LatestRequest();
  /** The address of each text's sound. */
  readonly #clips = new Map<string, Promise<string>>();
  #settings: ReadAloudSettings = { paragraphs: [], continuous: false, outputId: undefined };

  constructor(context: NarrationContext) {
    super({ available: false });
    this.#context = context;
  }

  /** Asks whether there is a voice. Returns what stops it and releases its clips. */
  open(): () => void {
    this.#context.bridge.readAloudAvailable().then((available) => this.set({ available }), ignore);
    return () => {
      this.stop();
      for (const clip of this.#clips.values()) clip.then((url) => URL.revokeObjectURL(url), ignore);
      this.#clips.clear();
    };
  }

  configure(settings: ReadAloudSettings): void {
    const isRerouted = settings.outputId !== this.#settings.outputId;
    this.#settings = settings;
    if (isRerouted) void this.#route();
  }

  prepare(index: number): void {
    const text = this.#settings.paragraphs[index];
    if (this.state.available && text) this.#clip(text).catch(ignore);
  }

  async play(index: number): Promise<void> {
    const text = this.#settings.paragraphs[index];
    if (!text) return this.stop();
    const isLatest = this.#latest.start();
    const fail = (error: unknown) => {
      if (!isLatest()) return;
      this.stop();
      this.#context.onError(new Error(`Couldn't read that aloud. ${ipcErrorMessage(error)}`));
    };
    const audio = this.#audio;
    audio.pause();
    this.set({ ...this.state, playing: index, loading: true });
    const clip = this.#clip(text);
    if (this.#settings.continuous) this.prepare(index + 1);
    try {
      const url = await clip;
      if (isLatest()) await this.#route();
      if (!isLatest()) return;
      audio.src = url;
      audio.onended = () =>
        isLatest() && (this.#settings.continuous ? void this.play(index + 1) : this.stop());
      await audio.play();
      if (isLatest()) this.set({ ...this.state, loading: false });
    } catch (error) {
      fail(error);
    }
  }

  stop(): void {
    this.#latest.start();
    this.#audio.pause();
    this.set({ available: this.state.available });
  }

  #route(): Promise<void> {
    return this.#audio.setSinkId(this.#settings.outputId ?? "").catch(ignore);
  }

  #clip(text: string): Promise<string> {
    const cached = this.#clips.get(text);
    if (cached) return cached;
    const clip = this.#context.bridge
      .readAloud(text)
      .then((wav) => URL.createObjectURL(new Blob([wav as Uint8Array<ArrayBuffer>], { type: "audio/wav" })));
    this.#clips.set(text, clip);
    clip.catch(() => this.#clips.delete(text));
    return clip;
  }
}

const ignore = () => {};
