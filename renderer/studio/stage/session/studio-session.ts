import { Listeners } from "../../../../src/shared/base/listeners.ts";
import type { StudioSnapshot, StudioUpdate } from "../../../../src/shared/studio-protocol.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { LatestRequest, Store } from "../../../store.ts";
import { lastSaves } from "../../model/index.ts";
import { mergeStudioSnapshot } from "./snapshot.ts";

export interface SessionState {
  /** Undefined while the session opens, and when it couldn't. */
  snapshot?: StudioSnapshot;
  error?: string;
}

/** This window's studio session for one video: it keeps the components compiled, and tells what changes. */
export class StudioSession extends Store<SessionState> {
  readonly slug: string;
  readonly #runs = new LatestRequest();
  readonly #listeners = new Listeners<[StudioUpdate]>();

  constructor(slug: string) {
    super({});
    this.slug = slug;
  }

  /** Opens the session; returns a function that closes it. */
  start(): () => void {
    const isCurrent = this.#runs.start();
    const stopListening = api.studio.onUpdate((update) => {
      if (update.video === this.slug) this.#take(update);
    });
    // Whoever comes back to a video at once finds what he has just edited.
    lastSaves()
      .then(() => (isCurrent() ? api.studio.open(this.slug) : undefined))
      .then(
        (snapshot) => isCurrent() && this.set({ snapshot }),
        (error: unknown) => isCurrent() && this.set({ error: ipcErrorMessage(error) }),
      );
    return () => {
      this.#runs.start();
      stopListening();
      api.studio.close().catch(() => {});
    };
  }

  #take(update: StudioUpdate): void {
    const { snapshot } = this.state;
    if (snapshot) this.set({ snapshot: mergeStudioSnapshot(snapshot, update) });
    this.#listeners.emit(update);
  }

  /** Subscribes to every update, once the snapshot has it too. Returns a function that ends that. */
  readonly onUpdate = this.#listeners.subscribe;

  /** Has everything read and compiled anew. */
  readonly reload = async (): Promise<void> => {
    this.set({ snapshot: await api.studio.reload() });
  };
}
