import { randomBytes } from "node:crypto";
import type { WebSocket } from "ws";
import { errorText } from "../../shared/base/errors.ts";
import { decode } from "./codec.ts";
import { ReliableChannel } from "./reliable-channel.ts";
import type { PageBridgeConfig } from "./page-bridge.ts";

export interface PageLinkOptions {
  /** Runs in the page before its own scripts, and finds the bridge as the global `desktopBridge`. */
  preload: string;
  /** The real path of a file of the page, which the browser gets by evaluating `expression` there. */
  pathForFile(expression: string): Promise<string | null>;
}

/** The process's end of the bridge to one window's page, over all its reloads. */
export interface PageLink extends Disposable {
  /**
   * To be run before the first script of every document, in the top frame of the window and on the app's own
   * pages only. It holds the key by which the page is known.
   */
  readonly script: string;
  /** Events and answers reach the page in the order in which they are sent. Before the page is there, they wait. */
  send(channel: string, payload?: unknown): void;
  /**
   * Takes the page's requests up in the order sent. The signal ends when the page goes; a request that was sent
   * while the page was going is carried out all the same, and its signal ends with the link.
   */
  onRequest: (channel: string, args: unknown[], signal: AbortSignal) => unknown;
  /** Resolves when all requests that the page has sent are settled. Await it after the page has gone. */
  drained(): Promise<void>;
}

/** One document of the page, from its first script to its end. */
class PageDocument {
  readonly messages = new ReliableChannel();
  readonly #gone = new AbortController();
  #socket: WebSocket | undefined;
  /** Its browser has said that the page goes; a connection that ends is then the last one. */
  leaving = false;

  get signal(): AbortSignal {
    return this.#gone.signal;
  }
  get connected(): boolean {
    return this.#socket !== undefined;
  }

  /** Nothing is kept for a page that has gone. */
  send(...content: unknown[]): void {
    if (!this.signal.aborted) this.messages.send(...content);
  }

  connect(socket: WebSocket): void {
    this.#socket?.terminate();
    this.#socket = socket;
    this.messages.connect((message) => socket.send(message));
  }

  /** False for a connection that was replaced by then. */
  disconnect(socket: WebSocket): boolean {
    if (this.#socket !== socket) return false;
    this.#socket = undefined;
    this.messages.disconnect();
    return true;
  }

  end(): void {
    this.leaving = true;
    this.messages.disconnect();
    this.messages.confirm();
    this.#socket?.terminate();
    this.#gone.abort();
  }
}

export class Link implements PageLink {
  readonly key = randomBytes(16).toString("hex");
  readonly script: string;
  onRequest: PageLink["onRequest"] = () => {
    throw new Error("Nothing answers this page yet.");
  };
  readonly #options: PageLinkOptions;
  readonly #fileGlobal = `file-${randomBytes(8).toString("hex")}`;
  readonly #release: () => void;
  /** Those that have ended stay known, so that what they hand over late isn't carried out twice. */
  readonly #documents = new Map<string, PageDocument>();
  readonly #running = new Set<Promise<void>>();
  readonly #disposed = new AbortController();
  /** Where events go: the document that began last or, while there is none, the next. */
  #newest = new PageDocument();

  /** `pageBridge` is the page's end as script text, with `connectPage` in a variable of this name. */
  constructor(options: PageLinkOptions, pageBridge: string, path: string, release: () => void) {
    this.#options = options;
    this.#release = release;
    const config: PageBridgeConfig = {
      platform: process.platform,
      path: `${path}/${this.key}`,
      fileGlobal: this.#fileGlobal,
    };
    this.script = `(() => {
${pageBridge}
globalThis.desktopBridge = pageBridge.connectPage(${JSON.stringify(config)});
try {
${options.preload}
} finally {
  delete globalThis.desktopBridge;
}
})();`;
  }

  send(channel: string, payload?: unknown): void {
    if (!this.#disposed.signal.aborted) this.#newest.send("event", channel, payload);
  }

  connect(documentId: string, socket: WebSocket): void {
    const document = this.#documents.get(documentId) ?? this.#begin(documentId);
    socket.binaryType = "fragments";
    socket.on("message", (message: Buffer[]) => this.#receive(document, message, document.signal));
    socket.on("error", () => {}); // "close" follows
    socket.on("close", (code) => {
      if (!document.disconnect(socket)) return;
      // Otherwise only the connection broke, and the page makes a new one.
      if (code === GOING_AWAY || document.leaving || document !== this.#newest) this.#end(document);
    });
    document.connect(socket);
  }

  /** Takes what a page hands over while it goes. */
  handOver(documentId: string, body: Uint8Array): void {
    const document = this.#documents.get(documentId) ?? new PageDocument();
    this.#documents.set(documentId, document);
    document.leaving = true;
    for (const message of decode(body) as Uint8Array[])
      this.#receive(document, message, this.#disposed.signal);
  }

  async drained(): Promise<void> {
    do {
      await Promise.all(this.#running);
      await new Promise(setImmediate); // what has arrived by now is taken up
    } while (this.#running.size > 0);
  }

  [Symbol.dispose](): void {
    this.#release();
    this.#disposed.abort();
    for (const document of this.#documents.values()) document.end();
  }

  #begin(id: string): PageDocument {
    const before = [...this.#documents.values()];
    if (before.includes(this.#newest)) this.#newest = new PageDocument();
    for (const document of before) if (!document.connected) document.end();
    this.#documents.set(id, this.#newest);
    return this.#newest;
  }

  #end(document: PageDocument): void {
    document.end();
    if (document === this.#newest) this.#newest = new PageDocument();
  }

  #receive(document: PageDocument, message: Uint8Array | Uint8Array[], signal: AbortSignal): void {
    const received = document.messages.receive(message);
    if (!received) return;
    const [channel, args] = received.content;
    const running = this.#answer(document, received.number, () =>
      channel === null
        ? this.#options.pathForFile(`globalThis[${JSON.stringify(this.#fileGlobal)}](${Number(args)})`)
        : this.onRequest(channel as string, args as unknown[], signal),
    ).finally(() => this.#running.delete(running));
    this.#running.add(running);
  }

  async #answer(document: PageDocument, number: number, work: () => unknown): Promise<void> {
    try {
      document.send("answer", number, await work());
    } catch (error) {
      document.send("error", number, errorText(error));
    }
  }
}

/** The code with which a browser closes the connections of a page that goes. */
const GOING_AWAY = 1001;
