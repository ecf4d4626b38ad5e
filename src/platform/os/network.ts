import { networkInterfaces } from "node:os";
import type { Network } from "../contract.ts";

/** Online means: connected to some network. Whether the service answers, only a request can tell. */
export function createNetwork(): Network {
  return {
    get online() {
      return Object.values(networkInterfaces())
        .flat()
        .some((address) => address && !address.internal && !/^(169\.254\.|fe80:)/i.test(address.address));
    },
  };
}
