import type { Accounts } from "./accounts.ts";
import type { Answer } from "./server.ts";

export interface Visit {
  request: Request;
  url: URL;
  accounts: Accounts;
  /** Files below /downloads, by name. */
  downloads: Map<string, Uint8Array | string>;
  /** Hosted storage, by name; null while an upload is expected. */
  stored: Map<string, Blob | null>;
}

export interface SignedInVisit extends Visit {
  key: string;
  /** Who holds the key. */
  email: string;
}

/** By method and path, as in "POST /api/v1/sign-out"; a path that ends in "*" stands for all that begin so. */
export type Routes<For extends Visit = Visit> = Record<string, (visit: For) => Answer | Promise<Answer>>;

/** What a table holds for a request: the exact path first, then the longest beginning. */
export function findRoute<Value>(table: Record<string, Value>, request: Request): Value | undefined {
  const asked = `${request.method} ${new URL(request.url).pathname}`;
  const beginnings = Object.keys(table).filter(
    (route) => route.endsWith("*") && asked.startsWith(route.slice(0, -1)),
  );
  const longest = beginnings.sort((a, b) => b.length - a.length)[0];
  return table[asked] ?? (longest === undefined ? undefined : table[longest]);
}
