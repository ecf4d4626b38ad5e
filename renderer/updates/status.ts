import type { UpdateStatus } from "../../src/shared/updates.ts";
import { api } from "../api.ts";
import { Told, useStore } from "../store.ts";

const updates = new Told<UpdateStatus>(
  () => api.updates.status(),
  (listener) => api.updates.onStatus(listener),
);

/** How the updater stands; undefined until it is known. */
export const useUpdateStatus = () => useStore(updates);
