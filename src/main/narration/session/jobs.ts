/** The slow work that runs on recordings, for all windows together. */
import type { Workspace } from "../../workspace/index.ts";

/** In the place of a section's id, for a job on all sections. */
export const WHOLE_VIDEO = "*";

const locks = new Map<string, Set<string>>();

const keyOf = ({ root }: Workspace, slug: string) => `${root}::${slug}`;

export const runningSections = (workspace: Workspace, slug: string): ReadonlySet<string> =>
  locks.get(keyOf(workspace, slug)) ?? new Set();

/** Runs a job that has a section, or the whole video, to itself. One that would overlap another is refused. */
export async function exclusive<Result>(
  workspace: Workspace,
  slug: string,
  sectionId: string,
  job: () => Promise<Result>,
): Promise<Result> {
  const key = keyOf(workspace, slug);
  const running = locks.get(key) ?? new Set();
  if (running.has(sectionId) || running.has(WHOLE_VIDEO) || (sectionId === WHOLE_VIDEO && running.size > 0)) {
    throw new Error("That recording is still being processed. Try again in a moment.");
  }
  locks.set(key, running.add(sectionId));
  try {
    return await job();
  } finally {
    running.delete(sectionId);
    if (running.size === 0) locks.delete(key);
  }
}

/** Jobs of one kind that can be cancelled. A video has one at most: a new one cancels the one before. */
export class CancellableJobs {
  readonly #running = new Map<string, { root: string; controller: AbortController }>();

  /** Whatever a cancelled job fails with, it rejects with "Cancelled". */
  async run<Result>(
    workspace: Workspace,
    slug: string,
    job: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    this.cancel(workspace, slug);
    const key = keyOf(workspace, slug);
    const controller = new AbortController();
    this.#running.set(key, { root: workspace.root, controller });
    try {
      return await beforeQuitting(job(controller.signal));
    } catch (error) {
      throw controller.signal.aborted ? new Error("Cancelled") : error;
    } finally {
      if (this.#running.get(key)?.controller === controller) this.#running.delete(key);
    }
  }

  cancel(workspace: Workspace, slug: string): void {
    this.#running.get(keyOf(workspace, slug))?.controller.abort();
  }

  /** Cancels those of one workspace, or of all. */
  cancelAll(root?: string): void {
    for (const job of this.#running.values()) {
      if (root === undefined || job.root === root) job.controller.abort();
    }
  }
}

const writing = new Set<Promise<unknown>>();

/** Marks work on files that the app waits for when it quits. */
export function beforeQuitting<Result>(work: Promise<Result>): Promise<Result> {
  writing.add(work);
  return work.finally(() => writing.delete(work));
}

/** Resolves when all such work has ended, also what begins meanwhile. */
export async function workEnded(): Promise<void> {
  while (writing.size > 0) await Promise.allSettled(writing);
}
