/**
 * Operations on planes. None changes its input or shares memory with it; where one takes an `out` plane, that may be
 * the input itself. Nothing is checked: planes that are combined have one size.
 */
import { clamp } from "../../../shared/base/numbers.ts";
import { newPlane, perChannel, planeLike, scratch, type Colour, type Plane } from "./plane.ts";

// ── From and to bytes ───────────────────────────────────────────────────────────────────────────────────

export const rgbToPlanes = (rgb: Uint8Array, width: number, height: number): Colour =>
  perChannel((channel) => {
    const plane = newPlane(width, height);
    const { data } = plane;
    for (let i = 0; i < data.length; i++) data[i] = rgb[i * 3 + channel]! / 255;
    return plane;
  });

export function planesToRgb(planes: readonly Plane[]): Uint8Array {
  const rgb = new Uint8Array(planes[0]!.data.length * 3);
  planes.forEach(({ data }, channel) => {
    for (let i = 0; i < data.length; i++) rgb[i * 3 + channel] = clampByte(data[i]!);
  });
  return rgb;
}

/** BT.709 luma of the bytes as they are stored, without conversion to linear light. */
export function lumaOf(rgb: Uint8Array, width: number, height: number): Plane {
  const plane = newPlane(width, height);
  const { data } = plane;
  for (let i = 0, at = 0; i < data.length; i++, at += 3) {
    data[i] = (0.2126 * rgb[at]! + 0.7152 * rgb[at + 1]! + 0.0722 * rgb[at + 2]!) * (1 / 255);
  }
  return plane;
}

/** 0 to 1 as a byte, halves rounded up. What is not a number becomes 0. */
export const clampByte = (value: number): number =>
  value >= 1 ? 255 : value > 0 ? (value * 255 + 0.5) | 0 : 0;

export const clampUnit = (value: number): number => (value < 0 ? 0 : value > 1 ? 1 : value);

export function planeToBytes({ data }: Plane): Uint8Array {
  const bytes = new Uint8Array(data.length);
  for (let i = 0; i < data.length; i++) bytes[i] = clampByte(data[i]!);
  return bytes;
}

const BYTE_VALUES = Float32Array.from({ length: 256 }, (_, byte) => byte / 255);

export function bytesToPlane(bytes: Uint8Array, width: number, height: number): Plane {
  const plane = newPlane(width, height);
  const { data } = plane;
  for (let i = 0; i < data.length; i++) data[i] = BYTE_VALUES[bytes[i]!]!;
  return plane;
}

// ── Pixel by pixel ──────────────────────────────────────────────────────────────────────────────────────

export function copy(src: Plane, out = planeLike(src)): Plane {
  out.data.set(src.data);
  return out;
}

export function multiply(a: Plane, b: Plane, out = planeLike(a)): Plane {
  const [x, y, result] = [a.data, b.data, out.data];
  for (let i = 0; i < result.length; i++) result[i] = x[i]! * y[i]!;
  return out;
}

export function oneMinus(a: Plane, out = planeLike(a)): Plane {
  const [x, result] = [a.data, out.data];
  for (let i = 0; i < result.length; i++) result[i] = 1 - x[i]!;
  return out;
}

/** a / b where b is above 0.0001; elsewhere the fallback's value, or 0. */
export function divide(a: Plane, b: Plane, fallback: Plane | null = null, out = planeLike(a)): Plane {
  const [x, y, other, result] = [a.data, b.data, fallback?.data, out.data];
  for (let i = 0; i < result.length; i++) result[i] = y[i]! > 1e-4 ? x[i]! / y[i]! : other ? other[i]! : 0;
  return out;
}

function above(src: Plane, threshold: number, out = planeLike(src)): Plane {
  const [x, result] = [src.data, out.data];
  for (let i = 0; i < result.length; i++) result[i] = x[i]! > threshold ? 1 : 0;
  return out;
}

// ── Blurs ───────────────────────────────────────────────────────────────────────────────────────────────

/** The mean of the square of side 2 × radius + 1 around each pixel, cut to the picture. Any radius costs the same. */
export function boxBlur(src: Plane, radius: number, out = planeLike(src)): Plane {
  const r = Math.round(radius);
  if (r <= 0) return copy(src, out);
  scratch(() => {
    const across = planeLike(src);
    blurRows(src, r, across.data);
    blurColumns(across, r, out.data);
  });
  return out;
}

/** For each position along a side, 1 / the number of pixels in its window. */
function windowShares(length: number, r: number): Float64Array {
  const shares = new Float64Array(length);
  for (let at = 0; at < length; at++)
    shares[at] = 1 / (Math.min(length - 1, at + r) - Math.max(0, at - r) + 1);
  return shares;
}

function blurRows({ data, width }: Plane, r: number, out: Float32Array): void {
  const shares = windowShares(width, r);
  for (let row = 0; row < data.length; row += width) {
    let sum = 0;
    for (let x = Math.min(r, width - 1); x >= 0; x--) sum += data[row + x]!;
    for (let x = 0, at = row; x < width; x++, at++) {
      out[at] = sum * shares[x]!;
      sum += (x + r + 1 < width ? data[at + r + 1]! : 0) - (x >= r ? data[at - r]! : 0);
    }
  }
}

/** Keeps a running sum for every column, so that memory is read row by row. */
function blurColumns({ data, width, height }: Plane, r: number, out: Float32Array): void {
  const shares = windowShares(height, r);
  const sums = new Float64Array(width);
  const zeros = new Float32Array(width);
  const rowAt = (y: number) => (y >= 0 && y < height ? data.subarray(y * width, (y + 1) * width) : zeros);
  for (let y = Math.min(r, height - 1); y >= 0; y--) {
    for (let x = 0; x < width; x++) sums[x]! += data[y * width + x]!;
  }
  for (let y = 0; y < height; y++) {
    const [entering, leaving, share, row] = [rowAt(y + r + 1), rowAt(y - r), shares[y]!, y * width];
    for (let x = 0; x < width; x++) {
      const sum = sums[x]!;
      out[row + x] = sum * share;
      sums[x] = sum + (entering[x]! - leaving[x]!);
    }
  }
}

/** The smallest sigma that blurs at all. */
export const MIN_SIGMA = 0.3;

/** Three box blurs, of the radius whose variance r × (r + 1) comes nearest to sigma². */
export function gaussianBlur(src: Plane, sigma: number, out = planeLike(src)): Plane {
  if (sigma < MIN_SIGMA) return copy(src, out);
  const r = Math.max(1, Math.round((Math.sqrt(4 * sigma * sigma + 1) - 1) / 2));
  return boxBlur(boxBlur(boxBlur(src, r, out), r, out), r, out);
}

/** 1 within `radius` rows and columns of a value above the threshold, else 0. */
export function dilate(mask: Plane, radius: number, threshold = 0.5): Plane {
  const out = above(mask, threshold);
  return above(boxBlur(out, radius, out), 1e-6, out);
}

// ── Other sizes ─────────────────────────────────────────────────────────────────────────────────────────

/** For each target column and row, the two source ones that it lies between and the weight of the second. */
export interface SamplingGrid {
  x0: Int32Array;
  x1: Int32Array;
  tx: Float64Array;
  y0: Int32Array;
  y1: Int32Array;
  ty: Float64Array;
}

/** Pixel centres line up, and the border repeats. */
export function grid(srcW: number, srcH: number, dstW: number, dstH: number): SamplingGrid {
  const [x0, x1, tx] = gridAxis(srcW, dstW);
  const [y0, y1, ty] = gridAxis(srcH, dstH);
  return { x0, x1, tx, y0, y1, ty };
}

function gridAxis(src: number, dst: number) {
  const [first, second, weight] = [new Int32Array(dst), new Int32Array(dst), new Float64Array(dst)];
  for (let k = 0; k < dst; k++) {
    const position = clamp((k + 0.5) * (src / dst) - 0.5, 0, src - 1);
    const below = Math.floor(position);
    first[k] = below;
    second[k] = Math.min(src - 1, below + 1);
    weight[k] = position - below;
  }
  return [first, second, weight] as const;
}

/** Writes one row of a plane's bilinear enlargement into `out`. Whoever goes row by row needs no whole plane. */
export function sampleRow({ data, width }: Plane, at: SamplingGrid, y: number, out: Float32Array): void {
  const { x0, x1, tx } = at;
  const [upper, lower, ty] = [at.y0[y]! * width, at.y1[y]! * width, at.ty[y]!];
  let column = -1;
  let left = 0;
  let step = 0;
  for (let x = 0; x < out.length; x++) {
    if (x0[x] !== column) {
      column = x0[x]!;
      const a = data[upper + column]!;
      const b = data[upper + x1[x]!]!;
      left = a + (data[lower + column]! - a) * ty;
      step = b + (data[lower + x1[x]!]! - b) * ty - left;
    }
    out[x] = left + step * tx[x]!;
  }
}

/** One pixel of a plane's bilinear enlargement. */
export function sample({ data, width }: Plane, at: SamplingGrid, x: number, y: number): number {
  const upper = at.y0[y]! * width;
  const lower = at.y1[y]! * width;
  const x0 = at.x0[x]!;
  const x1 = at.x1[x]!;
  const top = data[upper + x0]! + (data[upper + x1]! - data[upper + x0]!) * at.tx[x]!;
  const bottom = data[lower + x0]! + (data[lower + x1]! - data[lower + x0]!) * at.tx[x]!;
  return top + (bottom - top) * at.ty[y]!;
}

/** Bilinear. Only the nearest 2 × 2 pixels count, so `downscale` is the one for shrinking. */
export function resize(src: Plane, width: number, height: number): Plane {
  if (src.width === width && src.height === height) return copy(src);
  const out = newPlane(width, height);
  const at = grid(src.width, src.height, width, height);
  for (let y = 0; y < height; y++) sampleRow(src, at, y, out.data.subarray(y * width, (y + 1) * width));
  return out;
}

/**
 * Gives each target pixel the mean of the area that it covers. A target that is no smaller is resized: the portrait
 * model works at a larger size than small footage has.
 */
export function downscale(src: Plane, width: number, height: number): Plane {
  if (width >= src.width && height >= src.height) return resize(src, width, height);
  const out = newPlane(width, height);
  const [data, result, srcW] = [src.data, out.data, src.width];
  const [stepX, stepY] = [srcW / width, src.height / height];
  const band = new Float64Array(srcW);
  for (let y = 0; y < height; y++) {
    band.fill(0);
    const [top, bottom] = [y * stepY, Math.min(src.height, (y + 1) * stepY)];
    for (let row = Math.floor(top); row < bottom; row++) {
      const share = (Math.min(row + 1, bottom) - Math.max(row, top)) / (stepX * stepY);
      for (let x = 0, at = row * srcW; x < srcW; x++, at++) band[x]! += data[at]! * share;
    }
    // `whole` sums the columns before `column`; `before` is the sum up to the target pixel's left side.
    for (let x = 0, column = 0, whole = 0, before = 0; x < width; x++) {
      const right = (x + 1) * stepX;
      while (column + 1 < right && column + 1 < srcW) whole += band[column++]!;
      const upTo = whole + band[column]! * (right - column);
      result[y * width + x] = upTo - before;
      before = upTo;
    }
  }
  return out;
}

/**
 * Gives holes the colours of their surroundings, from ever coarser levels. `known` is 1 for a pixel that stays as it
 * is and 0 for a hole; between, the two are mixed.
 */
export function fillHoles(channels: readonly Plane[], known: Plane): Plane[] {
  const { width, height } = known;
  if (width <= 1 && height <= 1) return channels.map((channel) => copy(channel));
  const weight = pool(null, known);
  const coarse = channels.map((channel) => {
    const sums = pool(channel, known);
    sums.data.forEach((sum, i) => (sums.data[i] = weight.data[i]! > 0 ? sum / weight.data[i]! : 0));
    return sums;
  });
  weight.data.forEach((value, i) => (weight.data[i] = Math.min(1, value)));
  const filled = weight.data.some((value) => value < 1) ? fillHoles(coarse, weight) : coarse;
  return channels.map(({ data }, index) => {
    const out = resize(filled[index]!, width, height);
    for (let i = 0; i < data.length; i++) {
      const k = clampUnit(known.data[i]!);
      out.data[i] = data[i]! * k + out.data[i]! * (1 - k);
    }
    return out;
  });
}

/** Sums value × confidence over cells of 2 × 2 pixels; without values, the confidence alone. */
function pool(values: Plane | null, { data, width, height }: Plane): Plane {
  const cells = newPlane(Math.ceil(width / 2), Math.ceil(height / 2));
  const sums = cells.data.fill(0);
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      if (data[i]! > 0) sums[(y >> 1) * cells.width + (x >> 1)]! += data[i]! * (values ? values.data[i]! : 1);
    }
  }
  return cells;
}
