import type { FrameMessage, HostMessage } from "../../../src/shared/stage-protocol.ts";
import { Store } from "../../store.ts";
import type { Playback } from "../inputs.ts";

/** Where a stage is in what it shows. Only the stage plays; this asks, and follows. */
export class StagePlayback extends Store<Playback> {
  readonly #send: (message: HostMessage) => void;
  /** The frame asked for, until the stage is there: what it says before that is out of date. */
  #sought: number | null = null;

  constructor(send: (message: HostMessage) => void) {
    super({ frame: 0, playing: false });
    this.#send = send;
  }

  /** Another stage page shows what it was loaded with, whatever was asked of the last one. */
  restart(): void {
    this.#sought = null;
  }

  report({ frame, playing, durationInFrames }: FrameMessage): void {
    if (this.#sought !== null && frame === Math.min(this.#sought, durationInFrames - 1)) this.#sought = null;
    this.#show(this.#sought ?? frame, playing);
  }

  #show(frame: number, playing: boolean): void {
    if (frame !== this.state.frame || playing !== this.state.playing) this.set({ frame, playing });
  }

  /** The playhead doesn't wait for the picture. */
  readonly seek = (frame: number): void => {
    this.#sought = frame;
    this.#show(frame, this.state.playing);
    this.#send({ type: "seek", frame });
  };

  readonly togglePlay = (): void => this.#send({ type: this.state.playing ? "pause" : "play" });
}
