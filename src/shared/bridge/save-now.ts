/**
 * Pages save a moment after the last edit. Before a window closes or changes its workspace, the process runs
 * SAVE_NOW in its page, and waits until everything that its listeners hand in has settled.
 */
export const SAVE_NOW_EVENT = "ostrel:save-now";

export const SAVE_NOW = `(() => {
  const saves = [];
  dispatchEvent(new CustomEvent("${SAVE_NOW_EVENT}", { detail: saves }));
  return Promise.allSettled(saves).then(() => saves.length);
})()`;

/** In a page: `save` is called when waiting edits must be sent at once, and answers once they are saved. */
export function onSaveNow(save: () => Promise<unknown> | undefined): () => void {
  const listener = (event: Event) => {
    const saving = save();
    if (saving) (event as CustomEvent<Promise<unknown>[]>).detail.push(saving);
  };
  // Whoever closes the window leaves no time for asking, but what the page sends in this moment still arrives.
  const leave = () => void save();
  addEventListener(SAVE_NOW_EVENT, listener);
  addEventListener("pagehide", leave);
  return () => {
    removeEventListener(SAVE_NOW_EVENT, listener);
    removeEventListener("pagehide", leave);
  };
}
