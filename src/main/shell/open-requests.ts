import path from "node:path";
import type { App, AppWindow } from "../../platform/contract.ts";
import { appState } from "../workspace/index.ts";
import type { Shell } from "./shell.ts";

/** The folder that a start of the app names, as an absolute path. */
function workspaceArg({ args, cwd }: { args: readonly string[]; cwd: string }): string | null {
  const position = args.indexOf("--open-workspace");
  const folder = position < 0 ? "" : args[position + 1];
  return folder ? path.resolve(cwd, folder) : null;
}

/**
 * The folders that this start, later starts and the system ask for. They wait until the first window has loaded,
 * and are opened in the order in which they came.
 */
export class OpenRequests {
  readonly #shell: Shell;
  readonly #waiting: string[] = [];
  #isReady = false;

  constructor(shell: Shell, app: App) {
    this.#shell = shell;
    this.#ask(workspaceArg({ args: process.argv.slice(2), cwd: process.cwd() }));
    app.onSecondStart((start) => this.#ask(workspaceArg(start)));
    app.onOpenFile((file) => this.#ask(file));
  }

  /** Shows in the first window what was asked for, else what was open last if the person wants that. */
  async openFirst(window: AppWindow): Promise<void> {
    const asked = this.#waiting.splice(0);
    for (const [index, folder] of asked.entries()) await this.#open(folder, index === 0 ? window : undefined);
    const isWanted = asked.length === 0 && !window.closed && appState.getSettings().reopenLastWorkspace;
    if (isWanted) await this.#reopenLast(window);
    this.#isReady = true;
    for (const folder of this.#waiting.splice(0)) void this.#open(folder);
  }

  #ask(folder: string | null): void {
    if (!folder) return;
    if (this.#isReady) void this.#open(folder);
    else this.#waiting.push(folder);
  }

  async #reopenLast(window: AppWindow): Promise<void> {
    const last = (await appState.listRecent()).find(({ exists }) => exists);
    if (last) await this.#open(last.root, window);
  }

  /** One that can't be opened holds up no other. */
  async #open(folder: string, preferred?: AppWindow): Promise<void> {
    const { workspaces } = this.#shell;
    await workspaces.openWorkspaceFromPath(folder, preferred).catch(workspaces.reportFailure);
  }
}
