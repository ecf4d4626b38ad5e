import type { ChatTransport, UIMessage, UIMessageChunk } from "ai";
import type { ChatChunk, ChatMessage, ChatStartRequest } from "../../../src/shared/assistant/chat.ts";
import type { Api } from "../../../src/shared/bridge/index.ts";
import { ipcErrorMessage } from "../../api.ts";

/** What a turn is told of the moment at which it was sent. */
export type TurnContext = Pick<ChatStartRequest, "tier" | "video" | "view" | "studio" | "component">;
export type ChatBridge = Pick<Api["chat"], "start" | "abort" | "onChunk" | "onEnd">;

type Send = Parameters<ChatTransport<UIMessage>["sendMessages"]>[0];

/** Runs each turn in the process, and relays its chunks as a stream. */
export class IpcChatTransport implements ChatTransport<UIMessage> {
  readonly #bridge: ChatBridge;
  readonly #context: () => TurnContext;
  readonly #onChunk: (chunk: ChatChunk) => void;

  constructor(bridge: ChatBridge, context: () => TurnContext, onChunk: (chunk: ChatChunk) => void) {
    this.#bridge = bridge;
    this.#context = context;
    this.#onChunk = onChunk;
  }

  async sendMessages({ chatId, messages, abortSignal }: Send): Promise<ReadableStream<UIMessageChunk>> {
    const bridge = this.#bridge;
    const onChunk = this.#onChunk;
    const streamId = crypto.randomUUID();
    const request = {
      streamId,
      conversationId: chatId,
      messages: messages as ChatMessage[],
      ...this.#context(),
    };
    let subscriptions: (() => void)[] = [];
    /** Returns whether the stream was still open. */
    const unsubscribe = () => {
      const wasOpen = subscriptions.length > 0;
      for (const end of subscriptions.splice(0)) end();
      return wasOpen;
    };
    const abort = () => void bridge.abort(streamId).catch(() => {});

    return new ReadableStream({
      start(controller) {
        subscriptions = [
          bridge.onChunk(streamId, (chunk) => {
            onChunk(chunk);
            controller.enqueue(chunk as UIMessageChunk);
          }),
          // A turn that failed has sent its error as a chunk before.
          bridge.onEnd(streamId, () => unsubscribe() && controller.close()),
        ];
        abortSignal?.addEventListener("abort", () => {
          if (!unsubscribe()) return;
          abort();
          controller.close();
        });
        bridge.start(request).catch((error: unknown) => {
          if (!unsubscribe()) return;
          controller.enqueue({ type: "error", errorText: ipcErrorMessage(error) });
          controller.close();
        });
      },
      cancel() {
        if (unsubscribe()) abort();
      },
    });
  }

  /** A turn whose stream was lost can't be picked up again. */
  async reconnectToStream(): Promise<null> {
    return null;
  }
}
