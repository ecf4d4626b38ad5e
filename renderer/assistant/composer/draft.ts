import {
  attachmentKind,
  sameReference,
  type ChatAttachment,
  type ChatReference,
} from "../../../src/shared/assistant/attachments.ts";
import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";
import { forgetText, recallText, rememberText } from "../../local-storage.ts";
import { toast, toastError } from "../../shell/kit/index.ts";
import { fileDropKind, importDroppedMedia } from "../../shell/workspace/index.ts";
import { Store } from "../../store.ts";
import type { Conversation } from "../conversation/conversation.ts";
import { attachmentOf, promptOf } from "../conversation/messages.ts";
import { composerRequests } from "../requests.ts";

export interface PendingAttachment extends ChatAttachment {
  id: string;
  /** Still being imported into the workspace, and so without a path. */
  saving?: boolean;
}

export interface DraftState {
  text: string;
  attachments: PendingAttachment[];
  references: ChatReference[];
  /** The id of the message that the draft will replace. */
  editing: string | null;
}

const keyOf = (place: string) => `qx:draft:${place}`;

const EMPTY: DraftState = { text: "", attachments: [], references: [], editing: null };

/** The prompt that is being written. Its text is kept on this computer: it outlives a reload and the window. */
export class Draft extends Store<DraftState> {
  #key: string;
  /** The draft before an earlier message took its place; it comes back once that is sent or left. */
  #before = EMPTY;
  /** The files that were chosen in the system's dialog are still being imported. */
  #isPicking = false;

  constructor(place: string) {
    super({ ...EMPTY, text: recallText(keyOf(place)) ?? "" });
    this.#key = keyOf(place);
  }

  protected override set(state: DraftState): void {
    super.set(state);
    const { text } = state.editing === null ? state : this.#before;
    if (text) rememberText(this.#key, text);
    else forgetText(this.#key);
  }

  /** Keeps the text in another place from now on. */
  moveTo(place: string): void {
    forgetText(this.#key);
    this.#key = keyOf(place);
    this.set(this.state);
  }

  setText(text: string): void {
    this.#update({ text });
  }

  /** Hands the prompt to the conversation, and returns whether that took it. If not, everything stays. */
  submitTo(conversation: Conversation): boolean {
    const { text, attachments, references, editing } = this.state;
    if (this.#isPicking || attachments.some(({ saving }) => saving)) {
      toast("Still saving an attachment. Send again in a moment.");
      return false;
    }
    const prompt = { text, attachments: attachments.map(attachmentOf), references };
    const isTaken = editing === null ? conversation.submit(prompt) : conversation.replace(editing, prompt);
    if (isTaken) this.#clear();
    return isTaken;
  }

  readonly startEdit = ({ id, parts }: ChatMessage): void => {
    const { text, attachments, references } = promptOf(parts);
    if (this.state.editing === null) this.#before = this.state;
    // No step for undo: that would put the own draft in the message's place, and sending it would replace that.
    this.#update({ text, editing: id, attachments: attachments.map(withId), references });
    composerRequests.request(text);
  };

  readonly cancelEdit = (): void => {
    composerRequests.request(this.#before.text);
    this.#clear();
  };

  #clear(): void {
    this.set(this.state.editing === null ? EMPTY : this.#before);
  }

  mention(reference: ChatReference): void {
    const { references } = this.state;
    if (!references.some((other) => sameReference(other, reference))) {
      this.#update({ references: [...references, reference] });
    }
  }

  readonly removeReference = (index: number): void =>
    this.#update({ references: this.state.references.toSpliced(index, 1) });

  /** For files that were dropped or pasted. */
  readonly attachFiles = (files: File[]): void => {
    const media = files.filter((file) => fileDropKind(file) === "media");
    if (media.length < files.length) toast("Attach images, SVGs, audio, or video.");
    for (const file of media) void this.#import(file);
  };

  /** Lets the user pick files in the system's dialog. */
  readonly pickFiles = async (): Promise<void> => {
    this.#isPicking = true;
    try {
      const entries = await api.files.importAssets();
      this.#append(...entries.map(attachmentOf).map(withId));
    } catch (error) {
      toastError(error);
    } finally {
      this.#isPicking = false;
    }
  };

  readonly removeAttachment = (id: string): void => this.#replaceAttachment(id, []);

  async #import(file: File): Promise<void> {
    const id = crypto.randomUUID();
    const name = file.name || "Pasted file";
    this.#append({ id, path: "", name, kind: attachmentKind(name), size: file.size, saving: true });
    try {
      this.#replaceAttachment(id, [{ ...attachmentOf(await importDroppedMedia(file)), id }]);
    } catch (error) {
      this.removeAttachment(id);
      toastError(error);
    }
  }

  #append(...attachments: PendingAttachment[]): void {
    this.#update({ attachments: [...this.state.attachments, ...attachments] });
  }

  #replaceAttachment(id: string, replacement: PendingAttachment[]): void {
    const replace = (draft: DraftState) => ({
      ...draft,
      attachments: draft.attachments.flatMap((entry) => (entry.id === id ? replacement : entry)),
    });
    this.#before = replace(this.#before);
    this.set(replace(this.state));
  }

  #update(patch: Partial<DraftState>): void {
    this.set({ ...this.state, ...patch });
  }
}

const withId = (attachment: ChatAttachment): PendingAttachment => ({
  ...attachment,
  id: crypto.randomUUID(),
});
