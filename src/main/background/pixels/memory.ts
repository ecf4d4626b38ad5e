/**
 * On Linux, starting a program forks the process. That stalls it for longer the more memory it holds, and afterwards
 * every page is slow at its first write. So what is large is either left out of forks, or freed early.
 */
const WASM_PAGE_BYTES = 65_536;

/** Returns at least so many zeroed bytes of WebAssembly's memory, which forks leave out. It can't be transferred. */
export function unforkedMemory(bytes: number, { shared = false } = {}): ArrayBufferLike {
  const pages = Math.ceil(bytes / WASM_PAGE_BYTES);
  return new WebAssembly.Memory({ initial: pages, maximum: pages, shared }).buffer;
}

/** Frees an array's memory at once. Left to the collector, a dozen frames pile up on every thread. */
export const release = ({ buffer }: Uint8Array): void => void (buffer as ArrayBuffer).transfer(0);
