/** Random numbers that are the same for the same seed. */

/** The first code unit of each character. */
export const unitsOf = (text: string) => Array.from(text, (character) => character.charCodeAt(0));

/** FNV-1a, 32 bits. */
export const hashSeed = (seed: string) =>
  unitsOf(seed).reduce((now, unit) => Math.imul(now ^ unit, 16777619) >>> 0, 2166136261);

/** Returns a generator of numbers from 0 up to 1. */
export function splitmix32(state: number): () => number {
  return () => {
    state = (state + 2654435769) | 0;
    let mixed = Math.imul(state ^ (state >>> 16), 569420461);
    mixed = Math.imul(mixed ^ (mixed >>> 15), 1935289751);
    return ((mixed ^ (mixed >>> 15)) >>> 0) / 2 ** 32;
  };
}
