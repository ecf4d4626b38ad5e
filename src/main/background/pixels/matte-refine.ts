/** From the model's small, jittery mattes to steady ones of the frame's size. */
import { boxBlur, clampUnit, copy, grid, multiply, sampleRow } from "./image-ops.ts";
import { newPlane, planeLike, scratch, type Plane } from "./plane.ts";

/** A matte that differs by more than this from both neighbouring frames, while they agree, flickers. */
const FLICKER_STEP = 0.12;
/** The mean change of luma at which a pixel counts as moving, and is no longer held. */
const MOTION_LUMA = 0.035;
/** The strongest pull towards the previous output. */
const MAX_HOLD = 0.8;

interface MattedFrame {
  alpha: Plane;
  luma: Plane;
}

/**
 * Steadies the mattes of one run over time: repairs flicker of one frame, and holds still areas to the frame before.
 * It keeps the planes that it is given and those that it returns, so neither may be changed.
 */
export class MatteStabiliser {
  readonly #strength: number;
  #pending: MattedFrame | null = null;
  /** The frame emitted last as it was pushed, and what was made of it. */
  #previous: (MattedFrame & { out: Plane }) | null = null;

  /** @param stability 0 to 100 */
  constructor(stability: number) {
    this.#strength = clampUnit(stability / 100);
  }

  /** Returns the steadied matte of the frame before this one: flicker only shows once the next frame is known. */
  push(alpha: Plane, luma: Plane): Plane | null {
    const current = this.#pending;
    this.#pending = { alpha, luma };
    return current && this.#emit(current, alpha);
  }

  /** Returns the steadied matte of the last frame. */
  flush(): Plane | null {
    const last = this.#pending;
    this.#pending = null;
    return last && this.#emit(last, null);
  }

  #emit(frame: MattedFrame, next: Plane | null): Plane {
    const out = copy(frame.alpha);
    const previous = this.#previous;
    if (previous && this.#strength > 0) {
      if (next) repairFlicker(out.data, previous.alpha.data, next.data);
      scratch(() => {
        const motion = motionBetween(previous.luma, frame.luma);
        hold(out.data, previous.out.data, motion.data, MAX_HOLD * this.#strength);
      });
    }
    this.#previous = { ...frame, out };
    return out;
  }
}

function repairFlicker(matte: Float32Array, before: Float32Array, after: Float32Array): void {
  for (let i = 0; i < matte.length; i++) {
    const a = before[i]!;
    const b = matte[i]!;
    const c = after[i]!;
    if (Math.abs(b - a) > FLICKER_STEP && Math.abs(b - c) > FLICKER_STEP && Math.abs(a - c) <= FLICKER_STEP) {
      matte[i] = (a + c) / 2;
    }
  }
}

function motionBetween({ data: before }: Plane, luma: Plane): Plane {
  const change = planeLike(luma);
  const [now, result] = [luma.data, change.data];
  for (let i = 0; i < result.length; i++) result[i] = Math.abs(now[i]! - before[i]!);
  return boxBlur(change, 2, change);
}

function hold(matte: Float32Array, previous: Float32Array, motion: Float32Array, pull: number): void {
  for (let i = 0; i < matte.length; i++) {
    const still = 1 - motion[i]! / MOTION_LUMA;
    if (still > 0) matte[i]! += pull * still * still * (previous[i]! - matte[i]!);
  }
}

/**
 * Enlarges a matte to the size of `luma`, so that its soft edge follows the edges of the picture (a guided filter).
 * Away from that edge it is the plain enlargement.
 */
export function guidedUpsample({
  alpha,
  lowLuma,
  luma,
  radius = 2,
  eps = 0.002,
}: {
  alpha: Plane;
  /** The frame's luma at the matte's size. */
  lowLuma: Plane;
  luma: Plane;
  /** In pixels of the matte. */
  radius?: number;
  eps?: number;
}): Plane {
  const { width, height } = luma;
  const out = planeLike(luma);
  scratch(() => {
    const { slope, offset } = fitToLuma(alpha, lowLuma, radius, eps);
    const band = edgeBand(alpha, radius + 1);
    const at = grid(alpha.width, alpha.height, width, height);
    const newRow = () => newPlane(width, 1).data;
    const [slopes, offsets, weights, guide] = [newRow(), newRow(), newRow(), luma.data];
    for (let y = 0; y < height; y++) {
      const row = out.data.subarray(y * width, (y + 1) * width);
      sampleRow(alpha, at, y, row);
      sampleRow(slope, at, y, slopes);
      sampleRow(offset, at, y, offsets);
      sampleRow(band, at, y, weights);
      for (let x = 0, i = y * width; x < width; x++, i++) {
        const guided = slopes[x]! * guide[i]! + offsets[x]!;
        row[x] = clampUnit(row[x]! + clampUnit(2 * weights[x]!) * (guided - row[x]!));
      }
    }
  });
  return out;
}

/** Around each pixel, the line that best gives the matte from the luma. */
function fitToLuma(alpha: Plane, luma: Plane, radius: number, eps: number) {
  const smooth = (plane: Plane) => boxBlur(plane, radius, plane);
  const [meanI, meanP] = [boxBlur(luma, radius).data, boxBlur(alpha, radius).data];
  const [slope, offset] = [smooth(multiply(luma, luma)), smooth(multiply(luma, alpha))];
  // The two correlations give way to the coefficients, pixel by pixel.
  const [a, b] = [slope.data, offset.data];
  for (let i = 0; i < a.length; i++) {
    const mean = meanI[i]!;
    const gain = (b[i]! - mean * meanP[i]!) / (a[i]! - mean * mean + eps);
    a[i] = gain;
    b[i] = meanP[i]! - gain * mean;
  }
  return { slope: smooth(slope), offset: smooth(offset) };
}

/** How much of each pixel's surroundings is neither person nor room. */
function edgeBand(alpha: Plane, radius: number): Plane {
  const band = planeLike(alpha);
  const [values, result] = [alpha.data, band.data];
  for (let i = 0; i < result.length; i++) result[i] = values[i]! > 0.02 && values[i]! < 0.98 ? 1 : 0;
  return boxBlur(band, radius, band);
}
