import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";
import { LatestRequest, Store } from "../../store.ts";

/** A conversation as a chat view starts from it. Nothing is stored of a new one until its first turn. */
export interface Session {
  id: string;
  messages: ChatMessage[];
}

const newSession = (): Session => ({ id: crypto.randomUUID(), messages: [] });

/** Which conversation the panel holds, and whether it shows that or the history. */
export class PanelState extends Store<{ view: "chat" | "history"; session: Session }> {
  /** Whatever the user does after asking for a conversation counts for more than its late arrival. */
  readonly #opening = new LatestRequest();

  constructor() {
    super({ view: "chat", session: newSession() });
  }

  async openNewest(): Promise<void> {
    const isWanted = this.#opening.start();
    const [newest] = await api.chat.conversations().catch(() => []);
    if (newest && isWanted()) await this.openConversation(newest.id);
  }

  readonly openConversation = async (id: string): Promise<void> => {
    const isWanted = this.#opening.start();
    const messages = await api.chat.loadMessages(id).catch(console.error);
    if (messages && isWanted()) this.set({ view: "chat", session: { id, messages } });
  };

  /** The user has begun to work in the conversation on show: none that is still loading replaces it. */
  readonly touch = (): void => void this.#opening.start();

  readonly show = (view: "chat" | "history"): void => {
    this.touch();
    this.set({ ...this.state, view });
  };

  readonly newChat = (): void => {
    this.touch();
    this.set({ view: "chat", session: newSession() });
  };

  readonly onDeleted = (id: string): void => {
    if (id === this.state.session.id) this.set({ ...this.state, session: newSession() });
  };

  /** Takes what a chat view held when it went away, for the next view of that conversation. */
  readonly onLeft = (session: Session): void => {
    if (session.id === this.state.session.id) this.set({ ...this.state, session });
  };
}
