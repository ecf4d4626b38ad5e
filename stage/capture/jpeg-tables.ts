/** The example tables of the JPEG standard (ITU-T T.81, annex K), and the header that declares them. */
import { clamp } from "../../src/shared/base/numbers.ts";

/** Where the coefficients stand in a block, in the order in which they are written: diagonal by diagonal. */
export const ZIGZAG = Uint8Array.from({ length: 64 }, (_, index) => index).sort((a, b) => turn(a) - turn(b));

function turn(index: number): number {
  const [row, column] = [index >> 3, index & 7];
  return (row + column) * 8 + ((row + column) % 2 ? row : column);
}

const LUMA_STEPS = [
  16, 11, 10, 16, 24, 40, 51, 61, 12, 12, 14, 19, 26, 58, 60, 55, 14, 13, 16, 24, 40, 57, 69, 56, 14, 17, 22,
  29, 51, 87, 80, 62, 18, 22, 37, 56, 68, 109, 103, 77, 24, 35, 55, 64, 81, 104, 113, 92, 49, 64, 78, 87, 103,
  121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99,
];
const CHROMA_STEPS = [
  17,
  18,
  24,
  47,
  99,
  99,
  99,
  99,
  18,
  21,
  26,
  66,
  99,
  99,
  99,
  99,
  24,
  26,
  56,
  99,
  99,
  99,
  99,
  99,
  47,
  66,
  ...Array<number>(38).fill(99),
];

/** The quantization steps of luma and of chroma, in zigzag order, for a quality from 1 to 100. */
export function quantization(quality: number): number[][] {
  const percent = quality < 50 ? 5000 / quality : 200 - 2 * quality;
  return [LUMA_STEPS, CHROMA_STEPS].map((steps) =>
    Array.from(ZIGZAG, (index) => clamp(Math.round((steps[index]! * percent) / 100), 1, 255)),
  );
}

interface HuffmanTable {
  /** How many codes have 1 to 16 bits, and then their symbols: the table as a file holds it. */
  definition: number[];
  /** By symbol: the code, shifted left by five bits, and its length. */
  codes: Int32Array;
}

function huffmanTable(counts: number[], symbols: number[]): HuffmanTable {
  const codes = new Int32Array(256);
  let code = 0;
  let next = 0;
  for (const [index, count] of counts.entries()) {
    for (let left = count; left > 0; left--) codes[symbols[next++]!] = (code++ << 5) | (index + 1);
    code <<= 1;
  }
  return { definition: [...counts, ...symbols], codes };
}

/** A symbol is a run of zeros and the size of the value behind it. The rare ones follow the common ones in order. */
function acSymbols(common: string): number[] {
  const all = Array.from({ length: 256 }, (_, symbol) => symbol);
  const valid = all.filter((symbol) => symbol % 16 >= 1 && symbol % 16 <= 10);
  return [...new Set([...common.split(" ").map((hex) => Number.parseInt(hex, 16)), ...valid])];
}

const DC_SYMBOLS = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11];

/** For luma and for chroma. */
export const HUFFMAN = [
  {
    dc: huffmanTable([0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0], DC_SYMBOLS),
    ac: huffmanTable(
      [0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125],
      acSymbols(
        "1 2 3 0 4 11 5 12 21 31 41 6 13 51 61 7 22 71 14 32 81 91 a1 8 23 42 b1 c1 15 52 d1 f0 24 33 62 72 82",
      ),
    ),
  },
  {
    dc: huffmanTable([0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0], DC_SYMBOLS),
    ac: huffmanTable(
      [0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119],
      acSymbols(
        "0 1 2 3 11 4 5 21 31 6 12 41 51 7 61 71 13 22 32 81 8 14 42 91 a1 b1 c1 9 23 33 52 f0 15 62 72 d1 a 16 24 34 e1 25 f1",
      ),
    ),
  },
] as const;

const word = (value: number) => [value >> 8, value & 255];
const segment = (marker: number, content: number[]) => [
  0xff,
  marker,
  ...word(content.length + 2),
  ...content,
];

/** All that stands before the coded blocks of a baseline picture in 4:2:0 that restarts every 16 rows. */
export function jpegHeader(width: number, height: number, steps: number[][]): Uint8Array {
  return Uint8Array.from([
    ...[0xff, 0xd8],
    ...segment(0xe0, [...new TextEncoder().encode("JFIF"), 0, 1, 1, 0, 0, 1, 0, 1, 0, 0]),
    ...segment(
      0xdb,
      steps.flatMap((table, id) => [id, ...table]),
    ),
    ...segment(0xc0, [8, ...word(height), ...word(width), 3, 1, 0x22, 0, 2, 0x11, 1, 3, 0x11, 1]),
    ...segment(
      0xc4,
      HUFFMAN.flatMap(({ dc, ac }, id) => [id, ...dc.definition, 16 + id, ...ac.definition]),
    ),
    ...segment(0xdd, word(Math.ceil(width / 16))),
    ...segment(0xda, [3, 1, 0, 2, 0x11, 3, 0x11, 0, 63, 0]),
  ]);
}
