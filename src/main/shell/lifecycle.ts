import type { Workspace } from "../workspace/index.ts";
import type { Shell } from "./shell.ts";

/**
 * What a part of the app that stands beside the shell does when the app starts and quits, and when workspaces
 * open and close. The parts are listed where the app is put together; what fails in one is printed, and
 * neither the others nor the shell stop for it.
 */
export interface LifecycleHooks {
  /** For the lines that it prints, such as "agent-docs". */
  name: string;
  /** Before the first window opens. */
  start?(shell: Shell): void | Promise<void>;
  /** A workspace was opened in a window. */
  workspaceOpened?(workspace: Workspace): void | Promise<void>;
  /** Called once for each opened workspace. The function that it returns tells which changed paths other programs have written. */
  trackEdits?(workspace: Workspace): (paths: string[]) => string[];
  /** Awaited just before the workspace and its database close. */
  workspaceClosing?(workspace: Workspace): void | Promise<void>;
  /** The last window that had the workspace open has left it. */
  workspaceLeft?(root: string): void | Promise<void>;
  /** All parts together have a few seconds. */
  quit?(): void | Promise<void>;
}

/** Tells which changed paths of a workspace other programs have written, by all that the parts know. */
export function trackEdits(
  all: readonly LifecycleHooks[],
  workspace: Workspace,
): (paths: string[]) => string[] {
  const trackers = all.map((hooks) => ({
    hooks,
    outsideEdits: attempt(hooks, () => hooks.trackEdits?.(workspace)),
  }));
  return (paths) =>
    trackers.flatMap(({ hooks, outsideEdits }) => attempt(hooks, () => outsideEdits?.(paths)) ?? []);
}

function attempt<Result>({ name }: LifecycleHooks, work: () => Result): Result | undefined {
  try {
    return work();
  } catch (error) {
    console.error(`[${name}]`, error);
    return undefined;
  }
}

type Moment = "start" | "workspaceOpened" | "workspaceClosing" | "workspaceLeft" | "quit";

/** Runs the hooks of one moment, all at once, and waits for them. */
export async function runHooks<Name extends Moment>(
  all: readonly LifecycleHooks[],
  moment: Name,
  ...args: Parameters<NonNullable<LifecycleHooks[Name]>>
): Promise<void> {
  await Promise.all(
    all.map(async (hooks) => {
      try {
        await (hooks[moment] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
      } catch (error) {
        console.error(`[${hooks.name}]`, error);
      }
    }),
  );
}
