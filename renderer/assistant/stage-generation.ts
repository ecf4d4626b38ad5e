import { useEffect, useSyncExternalStore } from "react";
import { Listeners } from "../../src/shared/base/listeners.ts";
import { toast } from "../shell/kit/index.ts";
import { getActivity, requestAssistantMessage, subscribeActivity } from "./requests.ts";

/** How long a request may wait before the stage gives up on it. */
const START_TIMEOUT_MS = 10_000;

/**
 * The stages that the assistant was asked to write and hasn't finished, by "<stage>:<slug>". Which request the
 * assistant is at isn't known: it is the first time that it rests after having worked that ends them. While it waits
 * for the answer to a question it doesn't rest.
 */
interface Generation {
  started: boolean;
  timer?: ReturnType<typeof setTimeout>;
}
const generations = new Map<string, Generation>();
const listeners = new Listeners();

export const isGenerating = (key: string) => generations.has(key);

function endStageGeneration(key: string): void {
  const generation = generations.get(key);
  if (!generation) return;
  clearTimeout(generation.timer);
  generations.delete(key);
  listeners.emit();
}

export function startStageGeneration(request: { key: string; text: string; procedure?: string }): void {
  const { key, text, procedure } = request;
  endStageGeneration(key);
  generations.set(key, { started: false });
  listeners.emit();
  requestAssistantMessage({ text, procedure, onDropped: () => endStageGeneration(key) });
}

subscribeActivity(() => {
  const activity = getActivity();
  for (const [key, generation] of generations) {
    if (activity === "running") generation.started = true;
    if (activity === "idle" && generation.started) endStageGeneration(key);
    else if (activity === "queued") generation.timer ??= setTimeout(() => giveUp(key), START_TIMEOUT_MS);
    else {
      clearTimeout(generation.timer);
      generation.timer = undefined;
    }
  }
});

function giveUp(key: string): void {
  if (generations.get(key)?.started) return;
  endStageGeneration(key);
  toast.error("The assistant didn't start. Check the assistant panel and try again.");
}

/** `done`: the stage has content. It is then never shown as being written. */
export function useStageGeneration({ key, done }: { key: string; done: boolean }) {
  const isOpen = useSyncExternalStore(listeners.subscribe, () => isGenerating(key));
  useEffect(() => {
    if (done) endStageGeneration(key);
  }, [key, done]);
  return {
    active: isOpen && !done,
    start: (text: string, procedure?: string) => startStageGeneration({ key, text, procedure }),
  };
}
