import { encode } from "./codec.ts";
import type { DesktopBridge } from "../contract.ts";
import { ReliableChannel } from "./reliable-channel.ts";

/** Handed to the page with its script; nobody else may learn the path. */
export interface PageBridgeConfig {
  platform: string;
  /** Where this page reaches the process, on its own host. */
  path: string;
  /** Name of the global that gives the browser the file with a number while its path is looked up. */
  fileGlobal: string;
}

const RECONNECT_MS = 100;
/** At "beforeunload" the browser waits for the page, so the page can wait for a slow process. */
const BEFORE_UNLOAD_MS = 5000;
/** From "pagehide" on, the browser gives a page that closes half a second, after which it drops everything. */
const PAGE_HIDE_MS = 400;
/** Requests up to this size outlive their page by themselves. */
const KEEPALIVE_BYTES = 60_000;

/** The page's end of the bridge. It runs in the page, before the page's own scripts. */
export function connectPage({ platform, path, fileGlobal }: PageBridgeConfig): DesktopBridge {
  const id = crypto.randomUUID();
  const address = `${path}/${id}`;
  const messages = new ReliableChannel();
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const files = new Map<number, object>();
  let leaving = false;
  /** How long a request waits for the process to have it: only while the page is about to go, or going. */
  let handOverMs = 0;
  let lastFile = 0;
  let handedOver = 0;

  function connect(): void {
    const socket = new WebSocket(`ws://${location.host}${address}`);
    socket.binaryType = "arraybuffer";
    socket.onopen = () => messages.connect((message) => socket.send(message));
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
      const received = messages.receive(data);
      if (received) receive(received.content);
    };
    socket.onclose = () => {
      messages.disconnect();
      if (!leaving) setTimeout(connect, RECONNECT_MS);
    };
  }

  function receive([kind, subject, value]: unknown[]): void {
    if (kind === "event") {
      for (const listener of [...(listeners.get(subject as string) ?? [])]) {
        try {
          listener(value);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const answer = waiting.get(subject as number);
    waiting.delete(subject as number);
    if (kind === "answer") answer?.resolve(value);
    else answer?.reject(new Error(value as string));
  }

  function ask(...content: unknown[]): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    try {
      waiting.set(messages.send(...content), answer);
      if (handOverMs > 0) handOver();
    } catch (error) {
      answer.reject(error);
    }
    return answer.promise;
  }

  /**
   * Once a page leaves, its connection is dropped with all that is still on the way. So the page stays until the
   * process has its messages. The only sign of it that reaches a page while a script runs is a cookie.
   */
  function handOver(): void {
    if (messages.unconfirmed.length === 0) return;
    const body = encode(messages.unconfirmed);
    const received = `${id}=${++handedOver}`;
    void fetch(`${address}?${received}`, {
      method: "POST",
      body,
      keepalive: body.length <= KEEPALIVE_BYTES,
    }).catch(() => {});
    const latest = performance.now() + handOverMs;
    while (!document.cookie.includes(received)) if (performance.now() > latest) return;
    messages.confirm();
  }

  // Both run before the page's own listeners, whose requests are then handed over too.
  addEventListener(
    "beforeunload",
    () => {
      handOverMs = BEFORE_UNLOAD_MS;
      setTimeout(() => leaving || (handOverMs = 0));
      handOver();
    },
    { capture: true },
  );
  addEventListener(
    "pagehide",
    () => {
      leaving = true;
      handOverMs = PAGE_HIDE_MS;
      handOver();
    },
    { capture: true },
  );
  Object.defineProperty(globalThis, fileGlobal, { value: (file: number) => files.get(file) });
  connect();

  return {
    platform,
    request: (channel, args) => ask(channel, args),
    on(channel, listener) {
      // Wrapped, so that a listener that is added twice is called twice, and each is ended by itself.
      const own = (payload: unknown) => listener(payload);
      let others = listeners.get(channel);
      if (!others) listeners.set(channel, (others = new Set()));
      others.add(own);
      return () => {
        others.delete(own);
        if (others.size === 0 && listeners.get(channel) === others) listeners.delete(channel);
      };
    },
    async pathForFile(file) {
      const number = ++lastFile;
      files.set(number, file);
      try {
        return (await ask(null, number)) as string | null;
      } catch {
        return null;
      } finally {
        files.delete(number);
      }
    },
  };
}
