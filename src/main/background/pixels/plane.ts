import { unforkedMemory } from "./memory.ts";

/** One channel of a picture, row by row from the top. Colours, luma and mattes run from 0 to 1. */
export interface Plane {
  data: Float32Array;
  width: number;
  height: number;
}

/** A colour picture: red, green, blue. */
export type Colour = readonly [Plane, Plane, Plane];

export type Channel = 0 | 1 | 2;

export const perChannel = <Value>(make: (channel: Channel) => Value): [Value, Value, Value] => [
  make(0),
  make(1),
  make(2),
];

/** This thread's memory for temporary planes: a stack, of which `used` values are taken. */
let arena: Float32Array = new Float32Array(0);
let used = 0;
let openScopes = 0;

/** Returns a plane whose values the caller must all write: inside `scratch` it holds what an earlier one left. */
export function newPlane(width: number, height: number): Plane {
  const length = width * height;
  if (openScopes === 0) return { data: new Float32Array(length), width, height };
  // Planes in the outgrown arena stay valid, and pages that are never written cost nothing.
  if (used + length > arena.length)
    arena = new Float32Array(unforkedMemory(2 * (used + length) * arena.BYTES_PER_ELEMENT));
  return { data: arena.subarray(used, (used += length)), width, height };
}

export const planeLike = ({ width, height }: Plane): Plane => newPlane(width, height);

/**
 * Runs synchronous work whose planes are temporary, so that frame after frame reuses the same memory: fresh memory
 * costs more than the arithmetic. No plane made inside may be used afterwards.
 */
export function scratch<Result>(work: () => Result): Result {
  const mark = used;
  openScopes++;
  try {
    return work();
  } finally {
    openScopes--;
    used = mark;
  }
}
