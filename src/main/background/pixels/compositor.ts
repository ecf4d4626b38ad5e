/**
 * Puts the person of one frame in front of the blurred room or a picture. Whatever looks at a neighbourhood works on
 * two coarse grids, so only the last pass costs more for larger footage. Radii are in pixels of a 1080-line frame.
 */
import type { ResolvedBackground } from "../../../shared/background.ts";
import {
  boxBlur,
  clampByte,
  clampUnit,
  divide,
  downscale,
  gaussianBlur,
  grid,
  MIN_SIGMA,
  multiply,
  oneMinus,
  resize,
  sample,
  sampleRow,
} from "./image-ops.ts";
import { newPlane, perChannel, planeLike, scratch, type Colour, type Plane } from "./plane.ts";

export type CompositeSettings = Pick<
  ResolvedBackground,
  "mode" | "blur" | "feather" | "tighten" | "cleanColour" | "lightWrap"
>;

/** From this alpha up a pixel is wholly person. */
const SOLID = 0.996;
/** Up to this alpha a pixel is wholly room. */
const CLEAR = 0.004;
/** The largest share by which an edge pixel's alpha moves towards what its colours imply. */
const ALPHA_CORRECTION = 0.75;

export const scaleOf = (height: number): number => height / 1080;

/** A length in pixels of a 1080-line frame, on a coarse grid of a frame with `height` lines. */
const onGrid = (length: number, coarse: Plane, height: number): number =>
  (length * scaleOf(height) * coarse.height) / height;

/** Moves the matte's edge in or out and softens it. Returns the matte itself when there is nothing to do. */
export function shapeMatte(
  alpha: Plane,
  { feather, tighten }: Pick<CompositeSettings, "feather" | "tighten">,
): Plane {
  const lo = Math.max(0, tighten) * 0.035;
  const hi = 1 - Math.max(0, -tighten) * 0.035;
  let shaped = alpha;
  if (lo > 0 || hi < 1) {
    shaped = planeLike(alpha);
    const [from, to] = [alpha.data, shaped.data];
    for (let i = 0; i < to.length; i++) to[i] = clampUnit((from[i]! - lo) / (hi - lo));
  }
  const sigma = feather * 0.5 * scaleOf(alpha.height);
  return sigma < MIN_SIGMA ? shaped : gaussianBlur(shaped, sigma);
}

// ── The coarse grids ────────────────────────────────────────────────────────────────────────────────────

/** The low grid has about 270 lines, the mid grid about 540. */
export function levelsFor(width: number, height: number) {
  const side = (length: number, lines: number) =>
    Math.max(8, Math.round(length / Math.max(1, Math.round(height / lines))));
  return { lowW: side(width, 270), lowH: side(height, 270), midW: side(width, 540), midH: side(height, 540) };
}

export function lowBackground(planes: Colour): Colour {
  const { lowW, lowH } = levelsFor(planes[0].width, planes[0].height);
  return perChannel((channel) => downscale(planes[channel], lowW, lowH));
}

export interface Pyramid {
  low: Colour;
  lowAlpha: Plane;
  mid: Colour;
  midAlpha: Plane;
}

function pyramid(frame: Uint8Array, alpha: Plane, levels: ReturnType<typeof levelsFor>): Pyramid {
  const [low, lowAlpha] = cellMeans(frame, alpha, levels.lowW, levels.lowH);
  const [mid, midAlpha] = cellMeans(frame, alpha, levels.midW, levels.midH);
  return { low, lowAlpha, mid, midAlpha };
}

/** The mean colour and alpha of the pixels in each cell of a grid; 0 in a cell that has none. */
function cellMeans(frame: Uint8Array, alpha: Plane, columns: number, rows: number): [Colour, Plane] {
  const { data, width, height } = alpha;
  const colour = perChannel(() => newPlane(columns, rows));
  const mean = newPlane(columns, rows);
  const [reds, greens, blues, alphas] = [colour[0].data, colour[1].data, colour[2].data, mean.data];
  const lefts = Int32Array.from({ length: columns + 1 }, (_, column) =>
    Math.ceil((column * width) / columns),
  );
  for (let row = 0, cell = 0; row < rows; row++) {
    const top = Math.ceil((row * height) / rows) | 0;
    const bottom = Math.ceil(((row + 1) * height) / rows) | 0;
    for (let column = 0; column < columns; column++, cell++) {
      const left = lefts[column]!;
      const right = lefts[column + 1]!;
      let r = 0;
      let g = 0;
      let b = 0;
      let a = 0;
      for (let y = top; y < bottom; y++) {
        for (let i = y * width + left, end = y * width + right; i < end; i++) {
          r += frame[i * 3]!;
          g += frame[i * 3 + 1]!;
          b += frame[i * 3 + 2]!;
          a += data[i]!;
        }
      }
      const share = 1 / ((right - left) * (bottom - top) || 1);
      reds[cell] = r * share * (1 / 255);
      greens[cell] = g * share * (1 / 255);
      blues[cell] = b * share * (1 / 255);
      alphas[cell] = a * share;
    }
  }
  return [colour, mean];
}

/** The room out of focus, on the low grid. The person is left out of the blur, or would glow around themselves. */
function blurredRoom({ low, lowAlpha }: Pyramid, blur: number, height: number): Colour {
  const sigma = Math.max(0.5, onGrid((blur / 100) * 38, lowAlpha, height));
  const weight = oneMinus(lowAlpha);
  const blurredWeight = gaussianBlur(weight, sigma);
  return perChannel((channel) => {
    const out = multiply(low[channel], weight);
    gaussianBlur(out, sigma, out);
    return scratch(() => divide(out, blurredWeight, gaussianBlur(low[channel], sigma), out));
  });
}

/** The mean of `x` around each pixel by `weight`; the fallback where no weight is near. */
function weightedBlur(
  x: Plane,
  weight: Plane,
  blurredWeight: Plane,
  radius: number,
  fallback: Plane,
  out = planeLike(x),
): Plane {
  return divide(boxBlur(multiply(x, weight, out), radius, out), blurredWeight, fallback, out);
}

/** Returns the blurs that carry the person's colours, and the room's, `radius` pixels further. */
function spreaders(alpha: Plane, radius: number) {
  const by = (weight: Plane) => {
    const blurred = boxBlur(weight, radius);
    return (x: Plane, fallback: Plane, out?: Plane) =>
      weightedBlur(x, weight, blurred, radius, fallback, out);
  };
  return { person: by(alpha), room: by(oneMinus(alpha)) };
}

/** The person's colour (`fg`) and the room's (`bg`) near every point of the mid grid. */
function edgeColours({ low, lowAlpha, mid, midAlpha }: Pyramid, height: number) {
  const wideRadius = Math.max(2, Math.round(onGrid(90, lowAlpha, height)));
  const wide = spreaders(lowAlpha, wideRadius);
  const near = spreaders(midAlpha, Math.max(1, Math.round(onGrid(6, midAlpha, height))));
  const fg = perChannel(() => planeLike(midAlpha));
  const bg = perChannel(() => planeLike(midAlpha));
  perChannel((channel) =>
    scratch(() => {
      const plain = boxBlur(low[channel], wideRadius);
      const person = resize(wide.person(low[channel], plain), midAlpha.width, midAlpha.height);
      const room = resize(wide.room(low[channel], plain), midAlpha.width, midAlpha.height);
      const [observed, a, f, b] = [mid[channel].data, midAlpha.data, person.data, room.data];
      for (let i = 0; i < f.length; i++) f[i] = foreground(observed[i]!, a[i]!, f[i]!, b[i]!);
      near.person(person, person, fg[channel]);
      near.room(room, room, bg[channel]);
    }),
  );
  return { fg, bg };
}

/** The background's `light`, carried a few pixels in over the person, and the `edge` where it falls. */
function wrapLight(bgLow: Colour, lowAlpha: Plane, height: number) {
  const radius = Math.max(1, Math.round(onGrid(12, lowAlpha, height)));
  const room = oneMinus(lowAlpha);
  const nearRoom = boxBlur(room, radius);
  return {
    light: perChannel((channel) => weightedBlur(bgLow[channel], room, nearRoom, radius, bgLow[channel])),
    edge: multiply(lowAlpha, nearRoom),
  };
}

// ── One pixel ───────────────────────────────────────────────────────────────────────────────────────────

/**
 * Lowers an edge pixel's alpha towards the mix of the person's colour (f) and the room's (b) that explains what was
 * filmed. Colours within 0.1 of each other tell nothing; from 0.3 they are fully trusted.
 */
// prettier-ignore
export function correctAlpha(
  a: number,
  r: number, g: number, b: number,
  fr: number, fg: number, fb: number,
  br: number, bg: number, bb: number,
): number {
  const contrast = (fr - br) ** 2 + (fg - bg) ** 2 + (fb - bb) ** 2;
  const trust = clampUnit((Math.sqrt(contrast) - 0.1) / 0.2) * ALPHA_CORRECTION;
  if (trust <= 0) return a;
  const solved = ((r - br) * (fr - br) + (g - bg) * (fg - bg) + (b - bb) * (fb - bb)) / contrast;
  return solved >= a ? a : a + trust * (Math.max(0, solved) - a);
}

/** One channel of the person's own colour: the estimate, corrected by what the mix of both estimates doesn't explain. */
const foreground = (observed: number, a: number, f: number, b: number): number =>
  clampUnit(f + a * (observed - a * f - (1 - a) * b));

// ── One frame ───────────────────────────────────────────────────────────────────────────────────────────

export interface FrameToComposite {
  /** Three bytes a pixel. */
  frame: Uint8Array;
  width: number;
  height: number;
  /** After `shapeMatte`. */
  alpha: Plane;
  /** A picture of the frame's size and its `lowBackground`; both null for the blurred room. */
  background: Colour | null;
  backgroundLow: Colour | null;
  settings: CompositeSettings;
}

/** Returns the new frame. `out` starts as the frame's bytes, so whoever owns the frame may hand in the frame itself. */
export function compositeFrame(
  { frame, width, height, alpha, background, backgroundLow, settings }: FrameToComposite,
  out: Uint8Array = new Uint8Array(frame),
): Uint8Array {
  scratch(() => {
    const levels = levelsFor(width, height);
    const coarse = pyramid(frame, alpha, levels);
    const room = background ? null : blurredRoom(coarse, settings.blur, height);
    const colours = settings.cleanColour ? edgeColours(coarse, height) : null;
    const wrapAmount = (settings.lightWrap / 100) * 0.55;
    const wrapSource = room ?? backgroundLow;
    const wrap = wrapAmount > 0 && wrapSource ? wrapLight(wrapSource, coarse.lowAlpha, height) : null;
    const low = grid(levels.lowW, levels.lowH, width, height);
    const mid = grid(levels.midW, levels.midH, width, height);

    const roomRow = perChannel(() => newPlane(width, 1).data);
    const edge = newPlane(width, 1).data.fill(0);
    const matte = alpha.data;
    for (let y = 0; y < height; y++) {
      if (wrap) sampleRow(wrap.edge, low, y, edge);
      if (room) perChannel((channel) => sampleRow(room[channel], low, y, roomRow[channel]));
      const [behindR, behindG, behindB] = background
        ? perChannel((channel) => background[channel].data.subarray(y * width, (y + 1) * width))
        : roomRow;
      for (let x = 0, i = y * width; x < width; x++, i++) {
        let a = matte[i]!;
        const wrapK = wrapAmount * edge[x]!;
        if (a >= SOLID && wrapK < 0.002) continue; // The person stays exactly as filmed.
        let r = frame[i * 3]! * (1 / 255);
        let g = frame[i * 3 + 1]! * (1 / 255);
        let b = frame[i * 3 + 2]! * (1 / 255);
        if (colours && a > CLEAR && a < SOLID) {
          const fr = sample(colours.fg[0], mid, x, y);
          const fg = sample(colours.fg[1], mid, x, y);
          const fb = sample(colours.fg[2], mid, x, y);
          const br = sample(colours.bg[0], mid, x, y);
          const bg = sample(colours.bg[1], mid, x, y);
          const bb = sample(colours.bg[2], mid, x, y);
          a = correctAlpha(a, r, g, b, fr, fg, fb, br, bg, bb);
          r = foreground(r, a, fr, br);
          g = foreground(g, a, fg, bg);
          b = foreground(b, a, fb, bb);
        }
        if (a < SOLID) {
          r = r * a + behindR[x]! * (1 - a);
          g = g * a + behindG[x]! * (1 - a);
          b = b * a + behindB[x]! * (1 - a);
        }
        // Running sums leave traces far below one step of a byte.
        if (wrap && wrapK > 1e-9) {
          r += wrapK * (sample(wrap.light[0], low, x, y) - r);
          g += wrapK * (sample(wrap.light[1], low, x, y) - g);
          b += wrapK * (sample(wrap.light[2], low, x, y) - b);
        }
        out[i * 3] = clampByte(r);
        out[i * 3 + 1] = clampByte(g);
        out[i * 3 + 2] = clampByte(b);
      }
    }
  });
  return out;
}
