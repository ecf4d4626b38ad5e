import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import type { Page } from "playwright-core";
import { errorText } from "../../src/shared/base/errors.ts";
import type {
  EventChannel,
  Events,
  RequestArgs,
  RequestChannel,
  RequestResult,
} from "../../src/shared/bridge/index.ts";

type Awaitable<Value> = Value | Promise<Value>;
type Answer<Channel extends RequestChannel> = (
  ...args: RequestArgs<Channel>
) => Awaitable<RequestResult<Channel>>;

/** What the process answers, by channel. Whoever throws rejects the page's request with that message. */
export type Answers = { [Channel in RequestChannel]?: Answer<Channel> };

/** A request that waits until the test answers it. */
export interface HeldRequest<Channel extends RequestChannel> {
  args: RequestArgs<Channel>;
  answer(result: RequestResult<Channel>): void;
  fail(message: string): void;
}

interface Asked {
  channel: string;
  args: unknown[];
}

/** The process, as a page sees it, played by a test. */
export class ScriptedBridge {
  readonly #page: Page;
  readonly #answers = new Map<string, (...args: never[]) => unknown>();
  readonly #asked: Asked[] = [];
  #heard: (() => void)[] = [];

  private constructor(page: Page, answers: Answers) {
    this.#page = page;
    for (const [channel, answer] of Object.entries(answers)) this.#answers.set(channel, answer);
  }

  static async open(page: Page, answers: Answers, platform: string): Promise<ScriptedBridge> {
    const bridge = new ScriptedBridge(page, answers);
    await page.exposeFunction("scriptedRequest", (channel: string, args: unknown[]) =>
      bridge.#take({ channel, args }),
    );
    await page.addInitScript({ content: `globalThis.scriptedPlatform = ${JSON.stringify(platform)};` });
    await page.addInitScript({ content: await pageScript() });
    return bridge;
  }

  /** Answers a channel from now on. */
  answer<Channel extends RequestChannel>(channel: Channel, answer: Answer<Channel>): void {
    this.#answers.set(channel, answer);
  }

  /**
   * Keeps the channel's requests waiting. The n-th call of what it returns resolves with the n-th request, once the
   * page has sent it; they can be answered in any order.
   */
  hold<Channel extends RequestChannel>(channel: Channel): () => Promise<HeldRequest<Channel>> {
    const held: HeldRequest<Channel>[] = [];
    this.answer(channel, (...args) => {
      const { promise, resolve, reject } = Promise.withResolvers<RequestResult<Channel>>();
      held.push({ args, answer: resolve, fail: (message) => reject(new Error(message)) });
      return promise;
    });
    let next = 0;
    return async () => {
      const index = next++;
      while (!held[index]) await this.#nextRequest();
      return held[index];
    };
  }

  /** The arguments of all requests so far on a channel. */
  requests<Channel extends RequestChannel>(channel: Channel): RequestArgs<Channel>[] {
    return this.#asked.filter((asked) => asked.channel === channel).map(({ args }) => args as never);
  }

  /** Resolves with a channel's requests once there are as many. */
  async received<Channel extends RequestChannel>(
    channel: Channel,
    count = 1,
  ): Promise<RequestArgs<Channel>[]> {
    while (this.requests(channel).length < count) await this.#nextRequest();
    return this.requests(channel);
  }

  /** Tells the page something; resolves when its listeners have run. */
  async push<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): Promise<void> {
    await this.#page.evaluate(
      ([channel, payload]) =>
        (globalThis as unknown as { scriptedPush(channel: string, payload: unknown): void }).scriptedPush(
          channel,
          payload,
        ),
      [channel as string, payload as unknown] as const,
    );
  }

  /** Resolves when the answers given so far have reached the page, and it has acted on them. */
  async settled(): Promise<void> {
    await this.#page.evaluate(async () => {
      // Answers arrive in order, and React draws in the task after one.
      const { scriptedRequest } = globalThis as unknown as Record<string, (...args: unknown[]) => unknown>;
      for (let round = 0; round < 2; round++) await scriptedRequest!("", []);
    });
  }

  async #take(asked: Asked): Promise<{ result: unknown } | { error: string }> {
    this.#asked.push(asked);
    const answer = this.#answers.get(asked.channel);
    const answered = answer
      ? (async () => answer(...(asked.args as never[])))()
      : Promise.reject(new Error(`The test has no answer for ${asked.channel}.`));
    const heard = this.#heard;
    this.#heard = [];
    for (const tell of heard) tell();
    try {
      return { result: await answered };
    } catch (error) {
      return { error: errorText(error) };
    }
  }

  #nextRequest(): Promise<void> {
    return new Promise((resolve) => this.#heard.push(resolve));
  }
}

let script: Promise<string> | undefined;
/** Makes `window.api` in the page, from the same table as the app's own. */
const pageScript = () =>
  (script ??= build({
    entryPoints: [fileURLToPath(new URL("./page-bridge.ts", import.meta.url))],
    bundle: true,
    write: false,
    format: "iife",
  }).then(({ outputFiles }) => outputFiles[0]!.text));
