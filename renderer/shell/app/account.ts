import type { AccountStatus } from "../../../src/shared/app/account.ts";
import { api } from "../../api.ts";
import { RemoteStore, useStore } from "../../store.ts";

const account = new RemoteStore<AccountStatus>(
  () => api.account.status(),
  (listener) => api.account.onChanged(listener),
);

/** Who is signed in; undefined until it is known. */
export const useAccount = () => useStore(account);
