import { useSyncExternalStore } from "react";
import { atVersion, loadable } from "../src/shared/addresses.ts";
import { api } from "./api.ts";
import { Store } from "./store.ts";

/** When the workspace's files changed, by path: only those that did since the page was opened. */
class FileChanges extends Store<ReadonlyMap<string, number>> {
  constructor() {
    super(new Map());
    api?.workspace.onChanged(({ paths }) => {
      const now = Date.now();
      this.set(new Map([...this.state, ...paths.map((path) => [path, now] as const)]));
    });
  }
}
const changes = new FileChanges();

/**
 * What an element, a player or `fetch` takes for a file of the workspace. A page's browser never loads an address
 * again, so a file that has changed has another one.
 */
export function fileSource(path: string): string {
  const source = loadable(api.files.mediaUrl(path));
  const changed = changes.state.get(path);
  return changed === undefined ? source : atVersion(source, changed);
}

/** Stays up to date while the file is on show. */
export const useFileSource = (path: string): string =>
  useSyncExternalStore(changes.subscribe, () => fileSource(path));
