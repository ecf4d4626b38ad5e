import { decoded, ownAddress } from "../../../../src/shared/addresses.ts";

/** The workspace path of a media address, in its own or its loadable form. Any other text stays as it is. */
export function storedAddress(address: string): string {
  const path = /^qx-media:\/\/[^/]*\/([^?#]*)/.exec(ownAddress(address))?.[1];
  return path === undefined ? address : decoded(path);
}

export const isWorkspacePath = (source: string) => !/^(https?|qx-media|data):/i.test(source);
