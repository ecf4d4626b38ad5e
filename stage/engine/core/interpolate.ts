import { clamp } from "../../../src/shared/base/numbers.ts";

/** From progress between 0 and 1 to eased progress. */
export type EasingFunction = (progress: number) => number;

/** What a value outside the input range gives: the nearest edge ("extend", "clamp") or the value itself. */
export type Extrapolation = "extend" | "clamp" | "identity";

export interface InterpolateOptions {
  extrapolateLeft?: Extrapolation | undefined;
  extrapolateRight?: Extrapolation | undefined;
  easing?: EasingFunction | undefined;
}

/**
 * Maps a value, mostly the frame, from one range to another: `interpolate(frame, [0, 30], [0, 1])` rises from 0
 * to 1 in 30 frames and stays there. The input range ascends; with more points each stretch has its own slope.
 */
export function interpolate(
  input: number,
  inputRange: readonly number[],
  outputRange: readonly number[],
  options: InterpolateOptions = {},
): number {
  if (inputRange.length !== outputRange.length) {
    throw new Error("inputRange and outputRange must have the same length");
  }
  if (inputRange.length < 2) throw new Error("inputRange must have at least 2 points");

  const last = inputRange.length - 1;
  if (input < inputRange[0]!) {
    if (options.extrapolateLeft === "clamp") return outputRange[0]!;
    if (options.extrapolateLeft === "identity") return input;
  }
  if (input > inputRange[last]!) {
    if (options.extrapolateRight === "clamp") return outputRange[last]!;
    if (options.extrapolateRight === "identity") return input;
  }

  let segment = 0;
  if (input >= inputRange[0]!) while (segment < last - 1 && input > inputRange[segment + 1]!) segment++;

  const start = inputRange[segment]!;
  const length = inputRange[segment + 1]! - start;
  const progress = length === 0 ? 0 : clamp((input - start) / length, 0, 1);
  const eased = options.easing ? options.easing(progress) : progress;
  const from = outputRange[segment]!;
  return from + (outputRange[segment + 1]! - from) * eased;
}

/** Easings, and functions that make them. `in`, `out` and `inOut` take one: `Easing.out(Easing.cubic)`. */
export const Easing = {
  linear: (t: number): number => t,
  quad: (t: number): number => t * t,
  cubic: (t: number): number => t * t * t,
  in: (easing: EasingFunction): EasingFunction => easing,
  out:
    (easing: EasingFunction): EasingFunction =>
    (t) =>
      1 - easing(1 - t),
  inOut:
    (easing: EasingFunction): EasingFunction =>
    (t) =>
      t < 0.5 ? easing(2 * t) / 2 : 1 - easing(2 * (1 - t)) / 2,
  /** The curve of CSS's cubic-bezier(). */
  bezier,
};

function bezier(x1: number, y1: number, x2: number, y2: number): EasingFunction {
  const at = (u: number, first: number, second: number) =>
    3 * (1 - u) ** 2 * u * first + 3 * (1 - u) * u ** 2 * second + u ** 3;
  const slopeX = (u: number) => 3 * (1 - u) ** 2 * x1 + 6 * (1 - u) * u * (x2 - x1) + 3 * u ** 2 * (1 - x2);
  return (t) => {
    if (t <= 0) return 0;
    if (t >= 1) return 1;
    // Newton's method for the curve's parameter at this x.
    let u = t;
    for (let step = 0; step < 8; step++) {
      const error = at(u, x1, x2) - t;
      if (Math.abs(error) < 1e-6) break;
      const slope = slopeX(u);
      if (Math.abs(slope) < 1e-6) break;
      u = clamp(u - error / slope, 0, 1);
    }
    return at(u, y1, y2);
  };
}
