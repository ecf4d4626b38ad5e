import { SerialQueue } from "../../../shared/base/serial-queue.ts";
import type { Size } from "../../../platform/contract.ts";
import { RenderWindow } from "../../render/index.ts";

/** How long the window waits for further work. Milliseconds. */
const IDLE_CLOSE_MS = 15_000;

let open: RenderWindow | undefined;
/** The folder of the workspace whose components have run in it. */
let usedBy: string | undefined;
let idle: NodeJS.Timeout | undefined;
const jobs = new SerialQueue();

/**
 * Lends out the one hidden window that draws all previews, to one job after another. Starting it takes longer than
 * many a job, so it stays open while work keeps coming. It is transparent: pictures that shouldn't be have a ground
 * of their own.
 *
 * A component can stay behind in the page and watch what is loaded next, so a window serves one workspace, the one at
 * `root`, and is replaced for another.
 */
export function inPreviewWindow<Result>(
  root: string,
  size: Size,
  job: (window: RenderWindow) => Promise<Result>,
): Promise<Result> {
  return jobs.run(async () => {
    clearTimeout(idle);
    try {
      if (usedBy !== root) await close();
      usedBy = root;
      // A component of an earlier job may have brought it down since: this one has no part in that.
      await open?.resize(size).catch(close);
      open ??= await RenderWindow.create(size, { transparent: true });
      return await job(open);
    } catch (error) {
      // Whatever state it is in, the next job gets a sound one.
      await close();
      throw error;
    } finally {
      idle = setTimeout(() => void close(), IDLE_CLOSE_MS).unref();
    }
  });
}

async function close(): Promise<void> {
  const window = open;
  open = undefined;
  await window?.close();
}
