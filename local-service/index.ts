import { Accounts } from "./accounts.ts";
import type { ScriptedAnswer } from "./answers.ts";
import { gateway } from "./gateway/index.ts";
import { pages } from "./pages.ts";
import { findRoute, type Routes, type SignedInVisit, type Visit } from "./routes.ts";
import { serve, type Answer, type Server } from "./server.ts";
import { account, signIn } from "./sign-in.ts";
import { speech } from "./speech/index.ts";
import { publish, updates, type PublishedUpdate } from "./updates.ts";
import { storage, uploads } from "./uploads.ts";

export { reply, toolCall } from "./assistant/replies.ts";
export { cut, failure, silence, unfinished, type ScriptedAnswer } from "./answers.ts";

/** Paths that anybody may ask for. All others want a key, also those that don't exist. */
const OPEN: Routes = { ...pages, ...signIn, ...storage, ...updates };
const SIGNED_IN: Routes<SignedInVisit> = { ...account, ...gateway, ...speech, ...uploads };

const MOST_LOGGED = 200;
const STREAMING = "ai-language-model-streaming";

export interface LoggedRequest {
  method: string;
  /** With the query. */
  path: string;
  /** In place of a key they hold "[key]". */
  headers: Record<string, string>;
  /** Whose key the request carried. */
  email: string | null;
  /** What was sent as JSON; of anything else only the size is kept. */
  json?: any;
  bytes: number;
}

/** Stands in for the service on this computer: the same paths and answers, without the internet. */
export class LocalService implements AsyncDisposable {
  readonly accounts: Accounts;
  /** The latest requests, oldest first. */
  readonly requests: LoggedRequest[] = [];
  readonly downloads: Visit["downloads"] = new Map();
  readonly stored: Visit["stored"] = new Map();
  private readonly scripts: Record<string, ScriptedAnswer[]> = {};
  private readonly steps: ScriptedAnswer[] = [];
  private server: Server | undefined;

  constructor(accountsFile?: string) {
    this.accounts = new Accounts(accountsFile);
  }

  get url(): string {
    return this.server!.url;
  }

  async start(port: number): Promise<this> {
    this.server = await serve(port, (request) => this.answer(request));
    return this;
  }

  /**
   * Answers the next requests for a route in the service's place, one answer each. Routes are written as in
   * "POST /api/v1/sign-out"; "GET /downloads/*" means all that begin so.
   */
  script(route: string, ...answers: ScriptedAnswer[]): void {
    (this.scripts[route] ??= []).push(...answers);
  }

  /**
   * Answers the assistant's next steps in the model's place, one answer each: `reply("Done.", toolCall(…))`, or any
   * failure. Side calls, which aren't streamed, don't use them up.
   */
  scriptTurn(...steps: ScriptedAnswer[]): void {
    this.steps.push(...steps);
  }

  /** The logged requests for steps of the assistant. */
  get turnRequests(): LoggedRequest[] {
    return this.requests.filter(({ headers }) => headers[STREAMING] === "true");
  }

  publish(update: PublishedUpdate): void {
    publish(this.downloads, update);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.server?.[Symbol.asyncDispose]();
  }

  private async answer(request: Request): Promise<Answer> {
    const key = keyOf(request.headers);
    const email = key ? this.accounts.holder(key) : null;
    await this.log(request, email);

    const step = request.headers.get(STREAMING) === "true" ? this.steps.shift() : undefined;
    const scripted = await (step ?? findRoute(this.scripts, request)?.shift())?.(request);
    if (scripted) return scripted;

    const visit: Visit = {
      request,
      url: new URL(request.url),
      accounts: this.accounts,
      downloads: this.downloads,
      stored: this.stored,
    };
    const open = findRoute(OPEN, request);
    if (open) return open(visit);
    if (!key || !email)
      return refuse(401, "invalid_key", "Your sign-in has expired. Sign in again.", ["sign_in"]);
    const route = findRoute(SIGNED_IN, request);
    return route
      ? route({ ...visit, key, email })
      : refuse(404, "not_found", "The service has no such page.");
  }

  private async log(request: Request, email: string | null): Promise<void> {
    const { pathname, search } = new URL(request.url);
    const body = await request.clone().bytes();
    this.requests.push({
      method: request.method,
      path: pathname + search,
      headers: Object.fromEntries(
        [...request.headers].map(([name, value]) => [name, KEY_HEADERS.includes(name) ? "[key]" : value]),
      ),
      email,
      json: isJson(request) && body.length > 0 ? JSON.parse(new TextDecoder().decode(body)) : undefined,
      bytes: body.length,
    });
    if (this.requests.length > MOST_LOGGED) this.requests.shift();
  }
}

/** A service of its own for a test, on a free port unless one is named. */
export const startLocalService = (
  options: { port?: number; accountsFile?: string } = {},
): Promise<LocalService> => new LocalService(options.accountsFile).start(options.port ?? 0);

/** Clients of the speech service send the key in a header of theirs. */
const KEY_HEADERS = ["authorization", "xi-api-key"];

const keyOf = (headers: Headers): string | undefined =>
  headers.get("authorization")?.replace(/^Bearer /i, "") ?? headers.get("xi-api-key") ?? undefined;

const isJson = (request: Request): boolean =>
  request.headers.get("content-type")?.includes("application/json") ?? false;

const refuse = (status: number, code: string, message: string, actions: string[] = []): Response =>
  Response.json({ error: { code, message, actions } }, { status });
