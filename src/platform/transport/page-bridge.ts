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
/** The browser gives a page that closes half a second, after which it drops everything. */
const LEAVING_MS = 400;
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
  let lastFile = 0;
  let handedOver = 0;

  function connect(): void {
    const socket = new WebSocket(`ws://${location.host}${address}`);
    socket.binaryType = "arraybuffer";
    socket.onopen = () => messages.connect((message) => socket.send(message));
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
      const heard = messages.receive(data);
      if (heard) receive(heard.content);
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
      if (leaving) handOver();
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
    const latest = performance.now() + LEAVING_MS;
    while (!document.cookie.includes(received)) if (performance.now() > latest) return;
    messages.confirm();
  }

  // Before the page's own listeners, whose requests then find `leaving` set.
  addEventListener(
    "pagehide",
    () => {
      leaving = true;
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
