/** Pictures of the room without the person. */
import { dilate, fillHoles, oneMinus, planesToRgb, resize, rgbToPlanes } from "./image-ops.ts";
import { newPlane, type Plane } from "./plane.ts";

/** A plate is kept when this share of its pixels was seen without the person. */
const PLATE_COVERAGE = 0.99;

export interface PlateSample {
  /** Three bytes a pixel. */
  frame: Uint8Array;
  /** One byte a pixel: 0 where the person is, or is near. */
  free: Uint8Array;
}

/** 1 where no matte value above the threshold is near, else 0. `margin` is a share of the width. */
export const awayFromPerson = (
  alpha: Plane,
  width: number,
  height: number,
  { margin, threshold }: { margin: number; threshold: number },
): Plane =>
  oneMinus(dilate(resize(alpha, width, height), Math.max(2, Math.round(width * margin)), threshold));

/** Returns the frame with the person painted over from the surroundings. */
export function paintOut(frame: Uint8Array, width: number, height: number, alpha: Plane): Uint8Array {
  const known = awayFromPerson(alpha, width, height, { margin: 0.03, threshold: 0.08 });
  return planesToRgb(fillHoles(rgbToPlanes(frame, width, height), known));
}

/**
 * Gives each pixel the median of the samples in which it is free, the upper of the two middle values for an even
 * count. `plate` is null when too much of the room was never seen.
 */
export function medianPlate(
  samples: readonly PlateSample[],
  width: number,
  height: number,
): { coverage: number; plate: Uint8Array | null } {
  const known = newPlane(width, height);
  const pixels = known.data.length;
  const medians = new Uint8Array(pixels * 3);
  // One histogram of 256 values for each channel.
  const counts = new Uint8Array(3 * 256);
  let seen = 0;
  for (let i = 0; i < pixels; i++) {
    let n = 0;
    let lowR = 255;
    let lowG = 255;
    let lowB = 255;
    for (let s = 0; s < samples.length; s++) {
      const { frame, free } = samples[s]!;
      if (free[i] === 0) continue;
      n++;
      lowR = Math.min(lowR, frame[i * 3]!);
      lowG = Math.min(lowG, frame[i * 3 + 1]!);
      lowB = Math.min(lowB, frame[i * 3 + 2]!);
      for (let channel = 0; channel < 3; channel++) counts[channel * 256 + frame[i * 3 + channel]!]!++;
    }
    known.data[i] = n > 0 ? 1 : 0;
    if (n === 0) continue;
    seen++;
    medians[i * 3] = valueAt(counts, lowR, n >> 1);
    medians[i * 3 + 1] = valueAt(counts, 256 + lowG, n >> 1) - 256;
    medians[i * 3 + 2] = valueAt(counts, 512 + lowB, n >> 1) - 512;
    counts.fill(0);
  }
  const coverage = seen / pixels;
  if (coverage < PLATE_COVERAGE) return { coverage, plate: null };
  return { coverage, plate: planesToRgb(fillHoles(rgbToPlanes(medians, width, height), known)) };
}

/** The entry of a histogram that holds the value at `position` of the sorted values, searched from `lowest` up. */
function valueAt(counts: Uint8Array, lowest: number, position: number): number {
  let entry = lowest;
  for (let passed = counts[entry]!; passed <= position; passed += counts[entry]!) entry++;
  return entry;
}
