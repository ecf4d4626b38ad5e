import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";
import { recallText, rememberText } from "../../local-storage.ts";
import { LatestRequest, Store } from "../../store.ts";
import { Draft } from "../composer/draft.ts";
import type { Conversation } from "../conversation/conversation.ts";

/** A conversation as the panel opens it. Nothing is stored of a new one until its first turn. */
export interface Session {
  id: string;
  messages: ChatMessage[];
  draft: Draft;
  /** Made by the first view that shows it. */
  conversation?: Conversation;
}

/** Which conversation the panel holds, and whether it shows that or the history. */
export class PanelState extends Store<{ view: "chat" | "history"; session: Session }> {
  /** Whatever the user does after asking for a conversation counts for more than its late arrival. */
  readonly #opening = new LatestRequest();
  /** All that were opened here, by their ids: a conversation that is left goes on. */
  readonly #sessions = new Map<string, Session>();
  /** The next new chat. It stays the same one, with its draft, until it has a message: no history leads back to it. */
  #blank: Session;
  readonly #newSession: () => Session;
  /** Where the id of the conversation is kept that the user was last in. */
  readonly #lastKey: string;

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
    this.#lastKey = `qx:conversation:${workspaceId}`;
  }

  /** Opens the conversation that the user was last in, which may be a new one with only a draft; else the newest. */
  async openLast(): Promise<void> {
    const isWanted = this.#opening.start();
    const lastId = recallText(this.#lastKey);
    const conversations = await api.chat.conversations().catch(() => []);
    const last = conversations.find(({ id }) => id === lastId);
    const opened = last ?? (this.#blank.draft.state.text ? undefined : conversations[0]);
    if (opened && isWanted()) await this.openConversation(opened.id);
  }

  readonly openConversation = async (id: string): Promise<void> => {
    const isWanted = this.#opening.start();
    let session = this.#sessions.get(id);
    if (!session) {
      const messages = await api.chat.loadMessages(id).catch(console.error);
      if (!messages || !isWanted()) return;
      session = { id, messages, draft: new Draft(id) };
      this.#sessions.set(id, session);
    }
    this.set({ view: "chat", session });
    this.touch();
  };

  /** The user is at work in the conversation on show: none that is still loading replaces it. */
  readonly touch = (): void => {
    this.#opening.start();
    rememberText(this.#lastKey, this.state.session.id);
  };

  readonly show = (view: "chat" | "history"): void => {
    this.touch();
    this.set({ ...this.state, view });
  };

  readonly newChat = (): void => {
    this.set({ view: "chat", session: this.#blank });
    this.touch();
  };

  readonly onMessages = (id: string): void => {
    if (id !== this.#blank.id) return;
    this.touch();
    this.#sessions.set(id, this.#blank);
    this.#blank.draft.moveTo(id);
    this.#blank = this.#newSession();
  };

  readonly onDelete = (id: string): void => {
    const conversation = this.#sessions.get(id)?.conversation;
    conversation?.setQueue([]);
    conversation?.close();
    this.#sessions.delete(id);
    if (id === this.state.session.id) this.set({ ...this.state, session: this.#blank });
  };

  /** Without the panel nobody could see or stop a turn. */
  readonly close = (): void => {
    for (const { conversation } of this.#sessions.values()) conversation?.close();
  };
}
