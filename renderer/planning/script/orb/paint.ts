/** The picture of a voice: a softly lit sphere of five colour blobs with a fine grain, the same for the same seed. */
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { hashSeed, splitmix32, unitsOf } from "../../../../src/shared/base/random.ts";

/** A light colour, then a dark one. */
export type ColourPair = [string, string];
type Rgb = [number, number, number];

/** Pixels of the picture's side. */
export const ORB_SIZE = 160;

const PALETTE: readonly ColourPair[] = [
  ["#FF0073", "#3D0F28"],
  ["#5B7CFA", "#1B2350"],
  ["#F29C4B", "#5A2A0C"],
  ["#2BB39A", "#0E3B33"],
  ["#B06CF0", "#2F1147"],
  ["#E4574F", "#4A0F0C"],
  ["#E7A08A", "#4A2A22"],
  ["#F6B26B", "#C4552A"],
];

export function colorsFor(seed: string): ColourPair {
  const hash = unitsOf(seed).reduce((now, unit) => (Math.imul(now, 31) + unit) >>> 0, 0);
  return PALETTE[hash % PALETTE.length]!;
}

/** From -0.5 up to 0.5. */
export function grain(x: number, y: number): number {
  const mixed = (Math.imul(x, 374761393) + Math.imul(y, 668265263)) | 0;
  return (Math.imul(mixed ^ (mixed >>> 13), 1274126177) >>> 0) / 2 ** 32 - 0.5;
}

function hexToRgb(colour: string): Rgb {
  const digits = colour.replace("#", "");
  const six = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  const value = /^[0-9a-f]{6}$/i.test(six) ? parseInt(six, 16) : 0;
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** Where the middle of each row and column lies, from -1 to 1. */
const AXIS = Float64Array.from({ length: ORB_SIZE }, (_, pixel) => ((pixel + 0.5) / ORB_SIZE) * 2 - 1);

/** A blob's weight at a pixel is the product of one factor for its column and one for its row. */
function blobsOf([light, dark]: ColourPair, seed: string) {
  const [c1, c2] = [hexToRgb(light), hexToRgb(dark)];
  const lift = c1.map((channel) => Math.min(255, channel * 1.15 + 48));
  const deep = c2.map((channel) => channel * 0.55);
  const cool = [c2[0] * 0.45 + 28, c2[1] * 0.4 + 36, c1[2] * 0.35 + c2[2] * 0.2 + 80];
  const draw = splitmix32(hashSeed(seed));
  const blob = (x: number, y: number, radius: number, [red, green, blue]: number[], jitter = 0.55) => {
    const falloff = (place: number) => {
      const centre = place + (draw() - 0.5) * jitter;
      return AXIS.map((at) => Math.exp(-((at - centre) ** 2) / (radius ** 2 * 0.55)));
    };
    return { columns: falloff(x), rows: falloff(y), red: red!, green: green!, blue: blue! };
  };
  return [
    blob(-0.32, -0.08, 0.72, lift),
    blob(0.05, 0.02, 0.85, c1),
    blob(0.38, -0.22, 0.7, c2),
    blob(0.22, 0.38, 0.62, deep),
    blob(-0.48, 0.42, 0.38, cool, 0.55 * 0.4),
  ];
}

/** Light, grain and rim are the same for every orb. */
let sphere: { x: number; y: number; shade: number; noise: number; alpha: number }[] | undefined;

function sphereOf() {
  const length = Math.hypot(-0.62, -0.22, 0.75);
  return [...AXIS].flatMap((v, y) =>
    [...AXIS].flatMap((u, x) => {
      const squared = u * u + v * v;
      if (squared > 1) return [];
      const z = Math.sqrt(1 - squared);
      const diffuse = Math.max(0, (u * -0.62 + v * -0.22 + z * 0.75) / length);
      const shade = (0.62 + diffuse * 0.48) * (0.78 + 0.22 * z ** 0.45);
      return {
        x,
        y,
        shade,
        noise: grain(x, y) * 16,
        alpha: clamp((1 - Math.sqrt(squared)) / 0.015, 0, 1) * 255,
      };
    }),
  );
}

/** Red, green, blue and alpha of every pixel, row by row. */
export function orbPixels({
  colors,
  seed,
}: {
  colors: ColourPair;
  seed: string;
}): Uint8ClampedArray<ArrayBuffer> {
  const pixels = new Uint8ClampedArray(ORB_SIZE * ORB_SIZE * 4);
  const blobs = blobsOf(colors, seed);
  for (const { x, y, shade, noise, alpha } of (sphere ??= sphereOf())) {
    let total = 0,
      red = 0,
      green = 0,
      blue = 0;
    for (const blob of blobs) {
      const weight = blob.columns[x]! * blob.rows[y]!;
      total += weight;
      red += weight * blob.red;
      green += weight * blob.green;
      blue += weight * blob.blue;
    }
    const at = (y * ORB_SIZE + x) * 4;
    pixels[at] = (red / total) * shade + noise;
    pixels[at + 1] = (green / total) * shade + noise;
    pixels[at + 2] = (blue / total) * shade + noise;
    pixels[at + 3] = alpha;
  }
  return pixels;
}
