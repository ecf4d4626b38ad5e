/**
 * Footage with another background behind the person, made on this computer.
 *
 *     manager.ts   all that can be asked; whole composites and previews go through `queue.ts`, into `cache.ts`
 *     engine/      decodes footage, has it matted, and writes mattes, clips and stills
 *     matting/     the models, and the hidden page that runs them (`stage/matting`)
 *     pixels/      the arithmetic, and the threads that do it
 */
import type { ResolvedBackground } from "../../shared/background.ts";
import type { BackgroundStatus } from "../../shared/media/background-jobs.ts";
import type { LifecycleHooks } from "../shell/lifecycle.ts";
import { Engine, type EngineNeeds } from "./engine/engine.ts";
import { Backgrounds, type BackgroundOwner } from "./manager.ts";
import { JobQueue } from "./queue.ts";

export type { BackgroundOwner, Backgrounds };
export { handleMattingIo } from "./matting/inference.ts";

/** One for all windows and workspaces. Studios subscribe to it whether or not anything is ever composited. */
const queue = new JobQueue();
let started: Backgrounds | undefined;

/** Called once, where the app is put together. Nothing is loaded or started before the first job. */
export const startBackgrounds = (needs: EngineNeeds): Backgrounds =>
  (started = new Backgrounds(new Engine(needs), queue));

export const backgroundHooks: LifecycleHooks = {
  name: "background",
  workspaceLeft: (root) => queue.cancelWorkspace(root),
  quit: () => started?.shutdown(),
};

/** Subscribes to the statuses of every job, of whichever workspace. */
export const onBackgroundStatus = queue.subscribe;

/** Rises whenever a whole composite is finished, before its status says so. */
export const compositeGeneration = (): number => queue.generation;

/** The finished composite's file, when there is one. */
export const readyComposite = (root: string, src: string, effect: ResolvedBackground): string | null =>
  backgrounds().readyComposite(root, src, effect);

/** For a playing preview: has a composite made when nothing more urgent waits. */
export const requestComposite = ({ root }: BackgroundOwner, src: string, effect: ResolvedBackground) =>
  backgrounds().requestComposite(root, src, effect, "background");

/** For an export: waits for the composite's file. The signal ends the wait, and not the job. */
export const ensureComposite = (
  { root }: BackgroundOwner,
  src: string,
  effect: ResolvedBackground,
  onStatus: (status: BackgroundStatus) => void,
  signal: AbortSignal,
): Promise<string> => backgrounds().ensureComposite(root, src, effect, onStatus, signal);

function backgrounds(): Backgrounds {
  if (!started) throw new Error("Backgrounds haven't been started.");
  return started;
}
