import { clamp } from "../../../../src/shared/base/numbers.ts";
import { Store } from "../../../store.ts";

export interface AudioItem {
  id: string;
  /** A loadable address. */
  src: string;
  /** Seconds of the file. Only this stretch plays, and the player's times count from its start. */
  slice?: { start: number; end: number };
}

export interface AudioState {
  /** Stays while it is paused and after it has ended. */
  item: AudioItem | null;
  playing: boolean;
  /** It should play, and waits for its sound. */
  loading: boolean;
  /** Seconds; undefined until the file has given a finite one. */
  duration: number | undefined;
  speed: number;
}

class Position extends Store<number> {
  override set(seconds: number): void {
    super.set(seconds);
  }
}

/** Plays one sound at a time. */
export class AudioPlayer extends Store<AudioState> {
  readonly #audio = new Audio();
  readonly #position = new Position(0);
  /** In seconds. It changes with every display frame, so it is a store of its own. */
  readonly position: Store<number> = this.#position;
  #frame = 0;

  constructor() {
    super({ item: null, playing: false, loading: false, duration: undefined, speed: 1 });
    for (const event of ["play", "playing", "waiting", "pause", "durationchange", "error"]) {
      this.#audio.addEventListener(event, () => this.#report());
    }
    // A hidden window has no display frames, and a slice must end there too.
    this.#audio.addEventListener("timeupdate", () => this.#tick());
  }

  /** Resumes the loaded item if it is given again with the same source. Rejects when the sound can't be played. */
  async play(item = this.state.item): Promise<void> {
    if (!item) return;
    if (!isSame(item, this.state.item) || this.#audio.error) this.#load(item);
    else if (this.#isAtEnd()) this.seek(0);
    try {
      const started = this.#audio.play();
      this.#report();
      await started;
    } catch (error) {
      // Pausing, or playing something else, before it began is no failure.
      if (error instanceof DOMException && error.name === "AbortError") return;
      this.pause();
      throw error;
    }
  }

  pause(): void {
    this.#audio.pause();
    this.#report();
  }

  toggle(item = this.state.item): Promise<void> {
    if (!this.state.playing || !isSame(item, this.state.item)) return this.play(item);
    this.pause();
    return Promise.resolve();
  }

  seek(seconds: number): void {
    const position = clamp(seconds, 0, this.state.duration ?? 0);
    this.#audio.currentTime = this.#start + position;
    this.#position.set(position);
  }

  /** Stays for the items that follow. */
  setSpeed(speed: number): void {
    this.#audio.defaultPlaybackRate = this.#audio.playbackRate = speed;
    this.set({ ...this.state, speed });
  }

  /** Lets go of the item and its file. */
  stop(): void {
    this.#audio.removeAttribute("src");
    this.#audio.load();
    this.#position.set(0);
    this.set({ ...this.state, item: null, playing: false, loading: false, duration: undefined });
  }

  get #start(): number {
    return this.state.item?.slice?.start ?? 0;
  }

  #load(item: AudioItem): void {
    this.set({ ...this.state, item, duration: undefined });
    this.#audio.src = item.src;
    this.#audio.currentTime = this.#start;
    this.#position.set(0);
  }

  #isAtEnd(): boolean {
    const end = this.state.item?.slice?.end ?? Infinity;
    return this.#audio.ended || this.#audio.currentTime >= end - 0.001;
  }

  #report(): void {
    const audio = this.#audio;
    const { item } = this.state;
    const playing = item !== null && !audio.paused && !audio.error;
    const end = Math.min(audio.duration, item?.slice?.end ?? Infinity);
    this.set({
      ...this.state,
      playing,
      loading: playing && audio.readyState < audio.HAVE_FUTURE_DATA,
      duration: Number.isFinite(end) ? Math.max(0, end - this.#start) : undefined,
    });
    this.#tick();
  }

  #tick(): void {
    cancelAnimationFrame(this.#frame);
    if (!this.state.item) return;
    if (this.#isAtEnd()) this.#audio.pause();
    this.#position.set(clamp(this.#audio.currentTime - this.#start, 0, this.state.duration ?? Infinity));
    if (!this.#audio.paused) this.#frame = requestAnimationFrame(() => this.#tick());
  }
}

const isSame = (one: AudioItem | null, other: AudioItem | null) =>
  one?.id === other?.id &&
  one?.src === other?.src &&
  one?.slice?.start === other?.slice?.start &&
  one?.slice?.end === other?.slice?.end;
