/**
 * The whole app for a test: the real process on an empty home of its own, with the local service and windows
 * without a screen.
 *
 *   test("opens a folder", async () => {
 *     await using app = await startOstrel();
 *     const page = await app.window();             // a page as Playwright gives it
 *     app.answerDialogs([app.folder("Trip")]);     // the person's next answers, in order
 *     await app.choose("File", "Open Workspace…");
 *     await page.getByRole("heading", { name: "Trip" }).waitFor();
 *   });
 *
 * At its end the app is quit, and must leave nothing behind: no process, no temporary file, no unexpected error.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { chromium, type Browser, type Page } from "playwright-core";
import { startLocalService, type LocalService } from "../../local-service/index.ts";
import type {
  AppControls,
  AskedDialog,
  FromApp,
  MenuEntry,
  OpenedOutside,
  StartOptions,
  ToApp,
} from "./messages.ts";

const ENTRY = fileURLToPath(new URL("entry.ts", import.meta.url));
/** The app's compiled modules, as `npm start` keeps them. */
const COMPILED = fileURLToPath(new URL("../../build/compiled", import.meta.url));
/** A page without a screen of its own, for tests of the process alone: it only notes the events that it hears. */
export const PLAIN_PAGE = fileURLToPath(new URL("page", import.meta.url));

/** Where the app's own files lie in a home: as `settingsFolder` of the platform answers. */
const SETTINGS =
  { darwin: "Library/Application Support", win32: "AppData/Roaming" }[process.platform as string] ??
  ".config";

/** The environment of a person with this home: programs find nothing of whoever runs the tests. */
export const environmentOf = (home: string, temporary = os.tmpdir()): NodeJS.ProcessEnv => ({
  PATH: process.env.PATH,
  LANG: process.env.LANG,
  HOME: home,
  TMPDIR: temporary,
  // The same for Windows, and the folders in which it has its browsers.
  USERPROFILE: home,
  APPDATA: path.join(home, SETTINGS),
  TEMP: temporary,
  TMP: temporary,
  ProgramFiles: process.env.ProgramFiles,
  "ProgramFiles(x86)": process.env["ProgramFiles(x86)"],
  LOCALAPPDATA: process.env.LOCALAPPDATA,
});

export interface OstrelOptions extends StartOptions {
  args?: string[];
  env?: Record<string, string>;
}

export async function startOstrel(options: OstrelOptions = {}): Promise<Ostrel> {
  const app = new Ostrel(options, await startLocalService());
  await app.start();
  return app;
}

export class Ostrel implements AsyncDisposable {
  readonly service: LocalService;
  /** Every dialog that the app has shown. */
  readonly dialogs: AskedDialog[] = [];
  /** Every address, file and folder that the app has handed to the system. */
  readonly outside: OpenedOutside[] = [];
  /** What the app has printed. */
  output = "";

  readonly #options: OstrelOptions;
  readonly #place = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-"));
  readonly #answers: unknown[] = [];
  readonly #asking: number[] = [];
  readonly #calls: PromiseWithResolvers<unknown>[] = [];
  #process: ChildProcess | undefined;
  #browser: Promise<Browser> | undefined;

  constructor(options: OstrelOptions, service: LocalService) {
    this.#options = options;
    this.service = service;
  }

  // ── Starting and quitting ─────────────────────────────────────────────────────────────────────────────

  /** Resolves with the first window. Also after `quit`: the app then finds what it has kept. */
  async start(args: string[] = this.#options.args ?? []): Promise<void> {
    for (const file of this.#portFiles()) fs.rmSync(file);
    const app = this.#spawn(args, { QX_REMOTE_DEBUG_PORT: "0" });
    this.#process = app;
    app.on("message", (message: FromApp) => this.#receive(message));
    const opened = once(app, "message").then(() => true);
    const failed = once(app, "exit").then(() => false);
    if (!(await Promise.race([opened, failed]))) throw new Error(`The app didn't start:\n${this.output}`);
  }

  /** Starts the program once more beside the running one. Resolves with its exit code. */
  async startAgain(args: string[], { cwd = this.#place } = {}): Promise<number | null> {
    const [code] = await once(this.#spawn(args, {}, cwd), "exit");
    return code;
  }

  /** As the menu's Quit does it; resolves when nothing of the app is left. */
  async quit(): Promise<void> {
    const running = this.#process;
    if (running && running.exitCode === null && running.signalCode === null) {
      const ended = once(running, "exit");
      this.#send("quit");
      await ended;
    }
    await this.ended();
  }

  /** Resolves with the exit code when the app has ended by itself. */
  async ended(): Promise<number | null> {
    const running = this.#process;
    if (running && running.exitCode === null && running.signalCode === null) await once(running, "exit");
    this.#process = undefined;
    await (await this.#browser?.catch(() => undefined))?.close();
    this.#browser = undefined;
    await this.#expectCleanEnd();
    return running?.exitCode ?? null;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.answerDialogs(1); // "Discard changes", where a test leaves some that can't be saved.
    // As at logging out: what a failed test has left unanswered isn't waited for.
    if (process.platform !== "win32") this.#process?.kill();
    try {
      await this.quit();
    } finally {
      await this.service[Symbol.asyncDispose]();
      fs.rmSync(this.#place, { recursive: true, force: true });
    }
  }

  // ── Windows ───────────────────────────────────────────────────────────────────────────────────────────

  /** The page of the first window whose route begins so: "" for a main window, "about", "narration&slug=…". */
  async window(route = ""): Promise<Page> {
    for (;;) {
      const found = (await this.windows()).find((page) => {
        const hash = new URL(page.url()).hash.slice(1);
        return route ? hash.startsWith(route) : !/^(about|narration)/.test(hash);
      });
      if (found) return found;
      await wait(20);
    }
  }

  /** The pages of all windows, in the order in which they were opened. */
  async windows(): Promise<Page[]> {
    const browser = await (this.#browser ??= this.#connect());
    return browser
      .contexts()[0]!
      .pages()
      .filter((page) => /^https?:/.test(page.url()));
  }

  /** How many windows the process knows of. It learns that one has closed a moment after the browser. */
  windowCount(): Promise<number> {
    return this.#call("windowCount", []) as Promise<number>;
  }

  /** What the editor asks of everybody first; the terms are accepted too. */
  async signIn(email = "ada@example.com"): Promise<void> {
    const page = await this.window();
    await page.evaluate((address) => window.api.account.sendCode(address), email);
    const code = this.service.accounts.codeFor(email)!;
    await page.evaluate(
      async ([address, sent]) => {
        await window.api.account.verify(address!, sent!);
        await window.api.account.acceptTerms();
      },
      [email, code],
    );
  }

  // ── The person and the system ─────────────────────────────────────────────────────────────────────────

  /** Answers of the next dialogs: the chosen paths, the path to save to, or a button's index; null cancels. */
  answerDialogs(...answers: unknown[]): void {
    this.#answers.push(...answers);
    this.#answerWaiting();
  }

  /** The menu's items at a place: `menu("File", "Open Recent")`. */
  menu(...items: string[]): Promise<MenuEntry[]> {
    return this.#call("menu", items) as Promise<MenuEntry[]>;
  }

  async choose(...items: string[]): Promise<void> {
    await this.#call("chooseMenuItem", items);
  }

  /** A new folder among the person's own, with these files in it. */
  folder(name: string, files: Record<string, string | Uint8Array> = {}): string {
    const folder = path.join(this.home, name);
    fs.mkdirSync(folder, { recursive: true });
    for (const [file, content] of Object.entries(files)) {
      fs.mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
      fs.writeFileSync(path.join(folder, file), content);
    }
    return folder;
  }

  get home(): string {
    return path.join(this.#place, "home");
  }

  /** The folder of the app's own files. */
  get userData(): string {
    return path.join(this.home, SETTINGS, "Ostrel (Dev)");
  }

  // ── The process ───────────────────────────────────────────────────────────────────────────────────────

  #spawn(args: string[], env: Record<string, string>, cwd = this.#place): ChildProcess {
    for (const folder of ["home", "tmp"]) fs.mkdirSync(path.join(this.#place, folder), { recursive: true });
    const { pages, switches, env: own } = this.#options;
    const child = spawn(process.execPath, [ENTRY, ...args], {
      cwd,
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      env: {
        ...environmentOf(this.home, path.join(this.#place, "tmp")),
        // Else a page that plays sound leaves a folder of the sound server's among the temporary files.
        PULSE_RUNTIME_PATH: path.join(this.#place, "pulse"),
        // Else the app would find the person's own key store.
        DBUS_SESSION_BUS_ADDRESS: `unix:path=${this.#place}/no-bus`,
        NODE_COMPILE_CACHE: COMPILED,
        OSTREL_SERVICE_URL: this.service.url,
        OSTREL_TEST: JSON.stringify({ pages, switches } satisfies StartOptions),
        ...env,
        ...own,
      },
    });
    for (const stream of [child.stdout!, child.stderr!]) {
      stream.setEncoding("utf8").on("data", (text: string) => (this.output += text));
    }
    return child;
  }

  #receive(message: FromApp): void {
    if (message === "window opened") return;
    if ("outside" in message) return void this.outside.push(message.outside);
    if ("dialog" in message) {
      this.dialogs.push(message.dialog);
      this.#asking.push(message.id);
      return this.#answerWaiting();
    }
    const { resolve, reject } = this.#calls[message.id]!;
    if (message.error) reject(new Error(message.error));
    else resolve(message.result);
  }

  #answerWaiting(): void {
    while (this.#asking.length > 0 && this.#answers.length > 0) {
      this.#send({ id: this.#asking.shift()!, answer: this.#answers.shift() });
    }
  }

  #call(call: keyof AppControls, path: string[]): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    this.#send({ call, path, id: this.#calls.push(answer) - 1 });
    return answer.promise;
  }

  #send(message: ToApp): void {
    this.#process?.send(message);
  }

  async #connect(): Promise<Browser> {
    for (;;) {
      const [file] = this.#portFiles();
      const [port] = file ? fs.readFileSync(file, "utf8").split("\n") : [];
      if (port) {
        const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 0 });
        browser.contexts()[0]!.setDefaultTimeout(90_000);
        return browser;
      }
      await wait(20);
    }
  }

  /** Where the browser writes down the port that it has chosen. */
  #portFiles(): string[] {
    const files = `${SETTINGS}/*/Browser/DevToolsActivePort`;
    return fs.globSync(files, { cwd: this.home }).map((file) => path.join(this.home, file));
  }

  async #expectCleanEnd(): Promise<void> {
    const failure = this.output.indexOf("[unexpected]");
    if (failure >= 0) throw new Error(`Something failed in the app:\n${this.output.slice(failure)}`);
    const temporary = path.join(this.#place, "tmp");
    const files = () => fs.readdirSync(temporary, { withFileTypes: true }).filter((file) => !isScratch(file));
    const left = () => [...files().map(({ name }) => name), ...processesOf(this.home)];
    // The browser's own helpers end a moment after it.
    for (let tries = 0; tries < 400 && left().length > 0; tries += 1) await wait(50);
    if (left().length > 0) throw new Error(`The app has left something behind:\n${left().join("\n")}`);
  }
}

/**
 * A file that a browser opens and deletes in one go. One that is killed in between leaves it, empty, and nothing tells
 * whose it was. What the browser keeps there for longer is a folder, which the app has to remove.
 */
const isScratch = (entry: fs.Dirent): boolean => entry.isFile() && /^\.(org|com)\./.test(entry.name);

/** The command lines of all running programs with this home, where the system tells. */
export function processesOf(home: string): string[] {
  if (process.platform !== "linux") return [];
  return fs.readdirSync("/proc").flatMap((pid) => {
    try {
      const environment = fs.readFileSync(`/proc/${pid}/environ`, "utf8").split("\0");
      const command = fs.readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ");
      // A browser may write its command line over its environment; its profile is in the home.
      return environment.includes(`HOME=${home}`) || command.includes(`${home}/`)
        ? [`${pid} ${command}`]
        : [];
    } catch {
      return []; // no process, or one that has just ended
    }
  });
}

declare global {
  interface Window {
    /** On the plain page: every event so far, as the method that subscribes to it and its payload. */
    heard: [method: string, payload: unknown][];
  }
}
