import { spawn, type ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { NamedListeners } from "../../shared/base/listeners.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type CommandName = keyof Commands;
export type EventName = keyof Events;
export type CommandParams<Name extends CommandName> = Commands[Name]["paramsType"];
export type CommandResult<Name extends CommandName> = Commands[Name]["returnType"];
type Listener = (params: never) => void;

/** The browser program has ended or hung up; every open call rejects with this. */
export class BrowserGone extends Error {
  constructor(message = "The browser has closed.") {
    super(message);
    this.name = "BrowserGone";
  }
}

/** A DevTools session with a target (a page, a frame, a worker) or, without a session id, with the browser itself. */
export class Session {
  readonly id: string | undefined;
  readonly #connection: Connection;
  readonly #listeners = new NamedListeners<string, [never]>();

  constructor(connection: Connection, id?: string) {
    this.#connection = connection;
    this.id = id;
  }

  send<Name extends CommandName>(method: Name, ...params: CommandParams<Name>): Promise<CommandResult<Name>> {
    return this.#connection.call(method, params[0] ?? {}, this.id) as Promise<CommandResult<Name>>;
  }

  /** The session of another target that this one has announced, such as a frame with a process of its own. */
  sibling(id: string): Session {
    return this.#connection.session(id);
  }

  /** Returns the function that ends the subscription. */
  on<Name extends EventName>(event: Name, listener: (...params: Events[Name]) => void): () => void {
    return this.#listeners.subscribe(event, listener as unknown as Listener);
  }

  deliver(event: string, params: unknown): void {
    this.#listeners.emit(event, params as never);
  }
}

/**
 * The DevTools protocol over the browser's own pipe: nobody else on the machine can join.
 * Messages are JSON texts that end with a zero byte, on file descriptors 3 (to the browser) and 4 (from it).
 */
class Connection {
  readonly browser: Session;
  /** Settles when the browser has hung up. */
  readonly closed: Promise<void>;
  readonly #output: Writable;
  readonly #calls = new Map<
    number,
    { method: string; resolve: (value: unknown) => void; reject: (error: Error) => void }
  >();
  readonly #sessions = new Map<string, Session>();
  #lastCall = 0;
  #open = true;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.browser = new Session(this);
    let parts: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end; (end = chunk.indexOf(0, start)) >= 0; start = end + 1) {
        parts.push(chunk.subarray(start, end));
        const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString();
        parts = [];
        this.#receive(text);
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    this.closed = new Promise((resolve) => {
      const hangUp = () => {
        if (!this.#open) return;
        this.#open = false;
        for (const call of this.#calls.values()) call.reject(new BrowserGone());
        this.#calls.clear();
        resolve();
      };
      input.once("close", hangUp);
      input.once("error", hangUp);
      output.once("error", hangUp);
    });
  }

  call(method: string, params: object, sessionId?: string): Promise<unknown> {
    if (!this.#open) return Promise.reject(new BrowserGone());
    const id = ++this.#lastCall;
    return new Promise((resolve, reject) => {
      this.#calls.set(id, { method, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** The session of a target that was attached with `flatten: true`. */
  session(id: string): Session {
    let session = this.#sessions.get(id);
    if (!session) this.#sessions.set(id, (session = new Session(this, id)));
    return session;
  }

  /** Attaches to a target and returns its session. */
  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send("Target.attachToTarget", { targetId, flatten: true });
    return this.session(sessionId);
  }

  #receive(text: string): void {
    const message = JSON.parse(text);
    if (message.id !== undefined) {
      const call = this.#calls.get(message.id);
      this.#calls.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
      return;
    }
    const session = message.sessionId ? this.session(message.sessionId) : this.browser;
    session.deliver(message.method, message.params);
    if (message.method === "Target.detachedFromTarget") this.#forget(message.params.sessionId);
  }

  #forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.deliver("Inspector.detached", { reason: "target closed" });
    this.#sessions.delete(sessionId);
  }
}

const LONGEST_COMPLAINTS = 2000;

/** A running browser program and the connection to it. */
export interface Chromium {
  readonly process: ChildProcess;
  readonly connection: Connection;
  /** What the program has last said about its troubles. */
  complaints(): string;
}

/**
 * Starts a browser program that talks over its pipe. The caller owns the process and ends it. With `ownGroup`,
 * Ctrl+C in the terminal doesn't reach the browser, so that its owner can close it in order.
 */
export function launchChromium(
  program: string,
  switches: readonly string[],
  options: { ownGroup?: boolean } = {},
): Chromium {
  const child = spawn(program, ["--remote-debugging-pipe", ...switches], {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    detached: options.ownGroup && process.platform !== "win32",
  });
  const hangUp = () => (child.stdio[4] as Readable).destroy();
  child.once("error", hangUp);
  child.once("exit", hangUp); // A killed browser leaves its end of the pipe without a word.
  let complaints = "";
  child.stderr!.setEncoding("utf8").on("data", (text: string) => {
    complaints = (complaints + text).slice(-LONGEST_COMPLAINTS);
  });
  return {
    process: child,
    complaints: () => complaints.trim(),
    connection: new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable),
  };
}
