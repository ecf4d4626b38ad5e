import sharp from "sharp";
import { expect, test } from "vitest";
import { JpegEncoder } from "./jpeg-encoder.ts";

type Paint = (x: number, y: number) => number[];
const shades: Paint = (x, y) => [(x * 5) % 256, y % 256, 255 - ((x + y) % 256)];
const noise: Paint = (x, y) =>
  [1, 2, 3].map((channel) => (Math.sin(x * 12.9 + y * 78.2 + channel) * 43_758) & 255);
const checkers: Paint = (x, y) => Array(3).fill((x + y) % 2 ? 255 : 0);

const pixelsOf = (width: number, height: number, paint: Paint) =>
  Uint8Array.from(
    Array.from({ length: width * height }, (_, at) => [
      ...paint(at % width, Math.floor(at / width)),
      255,
    ]).flat(),
  );

function encode(encoder: JpegEncoder, paint: Paint): Uint8Array | undefined {
  const { width, height, blueFirst } = encoder.format;
  const stored: Paint = blueFirst ? (x, y) => paint(x, y).reverse() : paint;
  encoder.pixels.set(new Int32Array(pixelsOf(width, height, stored).buffer));
  return encoder.encode()?.slice();
}

test.each<[string, number, number, number, boolean, Paint]>([
  ["shades", 48, 160, 92, false, shades],
  ["shades of an odd size, blue first", 37, 21, 92, true, shades],
  ["one pixel", 1, 1, 92, false, () => [255, 0, 0]],
  ["noise", 64, 48, 100, false, noise],
  ["the sharpest edges", 32, 32, 100, true, checkers],
  ["the sharpest edges at a low quality", 32, 32, 30, false, checkers],
])("keeps %s as well as the usual encoder does", async (_, width, height, quality, blueFirst, paint) => {
  const pixels = pixelsOf(width, height, paint);
  const loss = async (jpeg: Uint8Array) => {
    const decoded = await sharp(jpeg).ensureAlpha().raw().toBuffer();
    expect(decoded).toHaveLength(pixels.length);
    return decoded.reduce((sum, level, at) => sum + Math.abs(level - pixels[at]!), 0) / pixels.length;
  };
  const usual = await sharp(pixels, { raw: { width, height, channels: 4 } })
    .jpeg({ quality })
    .toBuffer();
  const ours = encode(new JpegEncoder({ width, height, quality, blueFirst }), paint)!;
  expect(await loss(ours)).toBeLessThan((await loss(usual)) * 1.1 + 0.3);
});

test("a frame is the same file whatever came before it, and none when it repeats the last", () => {
  const format = { width: 40, height: 70, quality: 92, blueFirst: false };
  const dotAt =
    (row: number): Paint =>
    (x, y) =>
      x === 39 && y === row ? [0, 255, 0] : shades(x, y);
  const encoder = new JpegEncoder(format);
  for (const paint of [shades, dotAt(69), shades, dotAt(16), dotAt(15)]) {
    expect(encode(encoder, paint)).toEqual(encode(new JpegEncoder(format), paint));
    expect(encode(encoder, paint)).toBeUndefined();
  }
});
