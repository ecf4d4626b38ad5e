import type { UpdateStatus } from "../../../../src/shared/app/updates.ts";
import { api } from "../../../api.ts";
import { RemoteStore, useStore } from "../../../store.ts";

const updates = new RemoteStore<UpdateStatus>(
  () => api.updates.status(),
  (listener) => api.updates.onStatus(listener),
);

/** How the updater stands; undefined until it is known. */
export const useUpdateStatus = () => useStore(updates);
