import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";
import { LatestRequest, Store } from "../../store.ts";
import { Draft } from "../composer/draft.ts";

/** A conversation as a chat view starts from it. Nothing is stored of a new one until its first turn. */
export interface Session {
  id: string;
  messages: ChatMessage[];
  draft: Draft;
}

/** Which conversation the panel holds, and whether it shows that or the history. */
export class PanelState extends Store<{ view: "chat" | "history"; session: Session }> {
  /** Whatever the user does after asking for a conversation counts for more than its late arrival. */
  readonly #opening = new LatestRequest();
  /** Of the conversations that have been left, by their ids. */
  readonly #drafts = new Map<string, Draft>();
  /** The next new chat. It stays the same one, with its draft, until it has a message: no history leads back to it. */
  #blank: Session;
  readonly #newSession: () => Session;

  constructor(workspaceId: string) {
    const newSession = () => ({
      id: crypto.randomUUID(),
      messages: [],
      draft: new Draft(`new:${workspaceId}`),
    });
    const blank = newSession();
    super({ view: "chat", session: blank });
    this.#blank = blank;
    this.#newSession = newSession;
  }

  async openNewest(): Promise<void> {
    const isWanted = this.#opening.start();
    const [newest] = await api.chat.conversations().catch(() => []);
    if (newest && isWanted()) await this.openConversation(newest.id);
  }

  readonly openConversation = async (id: string): Promise<void> => {
    const isWanted = this.#opening.start();
    const messages = await api.chat.loadMessages(id).catch(console.error);
    if (!messages || !isWanted()) return;
    this.set({ view: "chat", session: { id, messages, draft: this.#drafts.get(id) ?? new Draft(id) } });
  };

  /** The user has begun to work in the conversation on show: none that is still loading replaces it. */
  readonly touch = (): void => void this.#opening.start();

  readonly show = (view: "chat" | "history"): void => {
    this.touch();
    this.set({ ...this.state, view });
  };

  readonly newChat = (): void => {
    this.touch();
    this.set({ view: "chat", session: this.#blank });
  };

  readonly onMessages = (id: string): void => {
    this.touch();
    if (id !== this.#blank.id) return;
    this.#blank.draft.moveTo(id);
    this.#blank = this.#newSession();
  };

  readonly onDeleted = (id: string): void => {
    if (id === this.state.session.id) this.set({ ...this.state, session: this.#blank });
  };

  /** Takes what a chat view held when it went away, for the next view of that conversation. */
  readonly onLeft = (session: Session): void => {
    this.#drafts.set(session.id, session.draft);
    if (session.id === this.state.session.id) this.set({ ...this.state, session });
  };
}
