import type { Workspace } from "../workspace/index.ts";
import type { Shell } from "./shell.ts";

/**
 * What a part of the app that stands beside the shell does when the app starts and quits, and when workspaces
 * open and close. The parts are listed where the app is put together; what fails in one is printed, and
 * neither the others nor the shell stop for it.
 */
export interface AppPart {
  /** For the lines that it prints, such as "agent-docs". */
  name: string;
  /** Before the first window opens. */
  start?(shell: Shell): void | Promise<void>;
  /** A workspace was opened in a window. */
  workspaceOpened?(workspace: Workspace): void | Promise<void>;
  /** Called once for each opened workspace. What it answers tells which changed paths other programs have written. */
  trackEdits?(workspace: Workspace): (paths: string[]) => string[];
  /** The last window that had the workspace open has left it. */
  workspaceLeft?(root: string): void | Promise<void>;
  /** All parts together have a few seconds. */
  quit?(): void | Promise<void>;
}

/** Tells which changed paths of a workspace other programs have written, by all that the parts know. */
export function trackEdits(parts: readonly AppPart[], workspace: Workspace): (paths: string[]) => string[] {
  const trackers = parts.map((part) => ({
    part,
    outsideEdits: attempt(part, () => part.trackEdits?.(workspace)),
  }));
  return (paths) =>
    trackers.flatMap(({ part, outsideEdits }) => attempt(part, () => outsideEdits?.(paths)) ?? []);
}

function attempt<Result>({ name }: AppPart, work: () => Result): Result | undefined {
  try {
    return work();
  } catch (error) {
    console.error(`[${name}]`, error);
    return undefined;
  }
}

type Moment = "start" | "workspaceOpened" | "workspaceLeft" | "quit";

/** Tells every part that the moment has come, all at once, and waits for them. */
export async function tellParts<Name extends Moment>(
  parts: readonly AppPart[],
  moment: Name,
  ...args: Parameters<NonNullable<AppPart[Name]>>
): Promise<void> {
  await Promise.all(
    parts.map(async (part) => {
      try {
        await (part[moment] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
      } catch (error) {
        console.error(`[${part.name}]`, error);
      }
    }),
  );
}
