/**
 * Pages save a moment after the last edit. Before a window closes or changes its workspace, the process runs
 * SAVE_NOW in its page, and waits until everything that its listeners hand in has settled. Returns whether all is saved.
 */
const SAVE_NOW_EVENT = "ostrel:save-now";

export const SAVE_NOW = `(() => {
  const saves = [];
  dispatchEvent(new CustomEvent("${SAVE_NOW_EVENT}", { detail: saves }));
  return Promise.allSettled(saves).then((results) => results.every(({ value }) => value !== false));
})()`;

/**
 * In a page: `save` is called when waiting edits must be sent at once, and answers once they are saved. With
 * `isLeaving` the page is about to go and hears no more answers: only what is sent before any waiting arrives. While
 * `hasFailed` says that something can't be saved, the page holds its window open.
 */
export function onSaveNow(
  save: (isLeaving: boolean) => Promise<unknown> | undefined,
  hasFailed = () => false,
): () => void {
  const subscription = new AbortController();
  const { signal } = subscription;
  const whenAsked = (event: Event) => {
    const saving = save(false);
    if (saving) (event as CustomEvent<Promise<unknown>[]>).detail.push(saving.then(() => !hasFailed()));
  };
  addEventListener(SAVE_NOW_EVENT, whenAsked, { signal });
  // What is sent at "beforeunload" arrives however slow the computer is. "pagehide" has only half a second, and is
  // for a page that the browser ends without asking.
  for (const name of ["beforeunload", "pagehide"]) {
    const whenLeaving = (event: Event) => {
      // Asked first, because another try begins here.
      if (hasFailed()) event.preventDefault();
      void save(true);
    };
    addEventListener(name, whenLeaving, { signal });
  }
  return () => subscription.abort();
}
