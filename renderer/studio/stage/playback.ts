import type { HostMessage } from "../../../src/shared/stage-protocol.ts";
import { Store } from "../../store.ts";
import type { Playback } from "../inputs.ts";

/** Where a stage is in what it shows. Only the stage plays; this asks, and follows. */
export class StagePlayback extends Store<Playback> {
  readonly #send: (message: HostMessage) => void;

  constructor(send: (message: HostMessage) => void) {
    super({ frame: 0, playing: false });
    this.#send = send;
  }

  report({ frame, playing }: Playback): void {
    if (frame !== this.state.frame || playing !== this.state.playing) this.set({ frame, playing });
  }

  /** The playhead doesn't wait for the picture. */
  readonly seek = (frame: number): void => {
    this.report({ ...this.state, frame });
    this.#send({ type: "seek", frame });
  };

  readonly togglePlay = (): void => this.#send({ type: this.state.playing ? "pause" : "play" });
}
