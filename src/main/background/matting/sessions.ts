import type { HiddenPages } from "../../../platform/contract.ts";
import { Listeners } from "../../../shared/base/listeners.ts";
import { checkCancelled, untilCancelled } from "../cancellation.ts";
import { MattingSession } from "./inference.ts";
import type { MattingModel, ModelFiles } from "./models.ts";

/** A session that is open or on its way, and who needs it. */
interface Shared {
  opening: Promise<MattingSession>;
  session?: MattingSession;
  users: number;
  /** Stops the download or the start. */
  controller: AbortController;
  messages: Listeners<[string]>;
}

/**
 * The matting sessions, one for each model in use. The last one stays open for the next user, until `close` or until
 * the other model is wanted. No user's cancellation or failure ends a session under another.
 */
export class MattingSessions {
  readonly #files: ModelFiles;
  readonly #pages: HiddenPages;
  /** What a new user gets, by model id. A dropped session leaves it at once, and closes after its last user. */
  readonly #current = new Map<string, Shared>();
  readonly #all = new Set<Shared>();
  readonly #closing = new Set<Promise<unknown>>();

  constructor(files: ModelFiles, pages: HiddenPages) {
    this.#files = files;
    this.#pages = pages;
  }

  /** Runs a task with the model's session. After a failure the next user gets a fresh one. */
  async use<Result>(
    model: MattingModel,
    { signal, onMessage }: { signal: AbortSignal; onMessage: (message: string) => void },
    task: (session: MattingSession) => Promise<Result>,
  ): Promise<Result> {
    checkCancelled(signal);
    let shared = this.#current.get(model.id);
    if (!shared || shared.session?.closed) this.#current.set(model.id, (shared = this.#open(model)));
    shared.users++;
    this.#closeUnused();
    const unsubscribe = shared.messages.subscribe(onMessage);
    try {
      return await task(await untilCancelled(signal, shared.opening));
    } catch (error) {
      if (!signal.aborted && this.#current.get(model.id) === shared) this.#current.delete(model.id);
      throw error;
    } finally {
      unsubscribe();
      shared.users--;
      this.#closeUnused();
    }
  }

  /** Closes every session, used or not. Resolves when their pages have gone. */
  async close(): Promise<void> {
    for (const shared of this.#all) this.#close(shared);
    await Promise.all(this.#closing);
  }

  #open(model: MattingModel): Shared {
    const controller = new AbortController();
    const messages = new Listeners<[string]>();
    const start = async () => {
      // A cancelled download of the same model may still be ending, and would be joined.
      await Promise.all(this.#closing);
      const downloaded = (share: number) =>
        messages.emit(`Downloading the matting model (${Math.round(share * 100)}%)`);
      const file = await this.#files.ensureModel(model, downloaded, controller.signal);
      messages.emit("Starting the matting model");
      return (shared.session = await MattingSession.open(model, file, this.#pages, controller.signal));
    };
    const shared: Shared = { opening: start(), users: 0, controller, messages };
    this.#all.add(shared);
    return shared;
  }

  #closeUnused(): void {
    for (const shared of this.#all) {
      const keptForLater = this.#current.size === 1 && this.#current.values().next().value === shared;
      if (shared.users === 0 && !(keptForLater && shared.session)) this.#close(shared);
    }
  }

  #close(shared: Shared): void {
    this.#all.delete(shared);
    for (const [id, current] of this.#current) if (current === shared) this.#current.delete(id);
    shared.controller.abort();
    const closing = shared.opening
      .then((session) => session.close())
      .catch(() => undefined)
      .finally(() => this.#closing.delete(closing));
    this.#closing.add(closing);
  }
}
