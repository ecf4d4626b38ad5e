import type { AccountStatus } from "../../src/shared/account.ts";
import { api } from "../api.ts";
import { Told, useStore } from "../store.ts";

const account = new Told<AccountStatus>(
  () => api.account.status(),
  (listener) => api.account.onChanged(listener),
);

/** Who is signed in; undefined until it is known. */
export const useAccount = () => useStore(account);
