import { HUFFMAN, jpegHeader, quantization, ZIGZAG } from "./jpeg-tables.ts";

/** Pixels are coded in squares with this side: four blocks of luma, and one of each chroma. */
const SQUARE = 16;
/** No square takes more: 27 bits for each coefficient, and a stuffed byte behind every byte. */
const SQUARE_BYTES = 6 * 8 * 27 * 2;

export interface JpegFormat {
  width: number;
  height: number;
  /** From 1 to 100. */
  quality: number;
  /** The first byte of a pixel is blue instead of red. */
  blueFirst: boolean;
}

/**
 * Encodes the frames of a film as JPEG. The browser's own encoder takes two fresh buffers of a frame's size for every
 * frame, which on virtual machines costs more than the encoding. This one keeps its memory, and encodes only the
 * bands of 16 rows that differ from the frame before.
 */
export class JpegEncoder {
  readonly format: JpegFormat;
  /** The next frame is to be put here, four bytes a pixel. Another array after every `encode`. */
  pixels: Int32Array;
  #lastPixels: Int32Array;
  readonly #header: Uint8Array;
  /** Each ends with the marker that follows it. */
  readonly #bands: Uint8Array[] = [];
  readonly #writer: BlockWriter;
  #file = new Uint8Array();

  constructor(format: JpegFormat) {
    const { width, height, quality } = format;
    const steps = quantization(quality);
    this.format = format;
    this.pixels = new Int32Array(width * height);
    this.#lastPixels = new Int32Array(width * height);
    this.#header = jpegHeader(width, height, steps);
    this.#writer = new BlockWriter(steps, Math.ceil(width / SQUARE) * SQUARE_BYTES);
  }

  /** Returns the file, valid until the next call; null when the frame is the same as the last. */
  encode(): Uint8Array | null {
    const { width, height } = this.format;
    let hasChanged = false;
    for (let band = 0, top = 0; top < height; band++, top += SQUARE) {
      const bottom = Math.min(height, top + SQUARE);
      if (this.#bands[band] && isEqual(this.pixels, this.#lastPixels, top * width, bottom * width)) continue;
      hasChanged = true;
      for (let left = 0; left < width; left += SQUARE) {
        readSquare(this.pixels, this.format, left, top);
        for (let block = 0; block < 6; block++) this.#writer.write(BLOCKS[block]!, Math.max(0, block - 3));
      }
      this.#bands[band] = this.#writer.end(bottom === height ? 0xd9 : 0xd0 + (band % 8));
    }
    [this.pixels, this.#lastPixels] = [this.#lastPixels, this.pixels];
    return hasChanged ? this.#join([this.#header, ...this.#bands]) : null;
  }

  #join(parts: Uint8Array[]): Uint8Array {
    const size = parts.reduce((sum, { length }) => sum + length, 0);
    if (this.#file.length < size) this.#file = new Uint8Array(2 * size);
    let offset = 0;
    for (const part of parts) {
      this.#file.set(part, offset);
      offset += part.length;
    }
    return this.#file.subarray(0, size);
  }
}

function isEqual(one: Int32Array, other: Int32Array, start: number, end: number): boolean {
  for (let index = start; index < end; index++) if (one[index] !== other[index]) return false;
  return true;
}

/** The square at work: its luma from the top left to the bottom right, then Cb and Cr. All centred on 0. */
const BLOCKS = Array.from({ length: 6 }, () => new Float64Array(64));

/** Converts a square into `BLOCKS`. Beyond the picture's edge, its last pixels are repeated. */
function readSquare(pixels: Int32Array, { width, height, blueFirst }: JpegFormat, left: number, top: number) {
  const cb = BLOCKS[4]!;
  const cr = BLOCKS[5]!;
  const first = blueFirst ? 7471 : 19_595;
  const third = blueFirst ? 19_595 : 7471;
  for (let row = 0; row < 8; row++) {
    const upper = Math.min(top + 2 * row, height - 1) * width;
    const lower = Math.min(top + 2 * row + 1, height - 1) * width;
    for (let column = 0; column < 8; column++) {
      const x = Math.min(left + 2 * column, width - 1);
      const nextX = Math.min(x + 1, width - 1);
      const a = pixels[upper + x]!;
      const b = pixels[upper + nextX]!;
      const c = pixels[lower + x]!;
      const d = pixels[lower + nextX]!;
      const block = BLOCKS[(row >> 2) * 2 + (column >> 2)]!;
      const at = (row & 3) * 16 + (column & 3) * 2;
      const sum =
        (block[at] = lumaOf(a, first, third)) +
        (block[at + 1] = lumaOf(b, first, third)) +
        (block[at + 8] = lumaOf(c, first, third)) +
        (block[at + 9] = lumaOf(d, first, third));
      // The first and the third byte of all four, added side by side.
      const outer = (a & 0xff00ff) + (b & 0xff00ff) + (c & 0xff00ff) + (d & 0xff00ff);
      const blue = blueFirst ? outer & 0xffff : outer >> 16;
      const red = blueFirst ? outer >> 16 : outer & 0xffff;
      cb[row * 8 + column] = (blue - 512 - sum) * (1 / 4 / 1.772);
      cr[row * 8 + column] = (red - 512 - sum) * (1 / 4 / 1.402);
    }
  }
}

/** The weights of a pixel's first and third byte are in 65536ths, as is that of green. */
const lumaOf = (pixel: number, first: number, third: number): number =>
  (((pixel & 255) * first + ((pixel >> 8) & 255) * 38_470 + ((pixel >> 16) & 255) * third + 32_768) >> 16) -
  128;

/** Transforms, quantizes and codes the blocks of one band after another. */
class BlockWriter {
  /** For luma and chroma, in zigzag order: what a coefficient is multiplied by. */
  readonly #factors: Float64Array[];
  readonly #bytes: Uint8Array;
  #length = 0;
  /** The lowest `#pendingCount` bits are still to be written. */
  #pending = 0;
  #pendingCount = 0;
  /** By component: a block's mean is coded as its difference from the last one. */
  readonly #lastMeans = new Int32Array(3);

  constructor(steps: number[][], maxBytes: number) {
    const gain = (frequency: number) => (frequency ? Math.SQRT2 * Math.cos((frequency * Math.PI) / 16) : 1);
    this.#factors = steps.map((table) =>
      Float64Array.from(ZIGZAG, (at, index) => 1 / (8 * table[index]! * gain(at >> 3) * gain(at & 7))),
    );
    this.#bytes = new Uint8Array(maxBytes);
  }

  /** `component` is 0 for luma, 1 for Cb and 2 for Cr. */
  write(block: Float64Array, component: number): void {
    transform(block, 8, 1);
    transform(block, 1, 8);
    const kind = component === 0 ? 0 : 1;
    const factors = this.#factors[kind]!;
    const ac = HUFFMAN[kind].ac.codes;
    const mean = round(block[0]! * factors[0]!);
    this.#value(HUFFMAN[kind].dc.codes, 0, mean - this.#lastMeans[component]!);
    this.#lastMeans[component] = mean;
    let zeros = 0;
    const last = lastCoefficient(block, factors);
    for (let index = 1; index <= last; index++) {
      const scaled = block[ZIGZAG[index]!]! * factors[index]!;
      if (Math.abs(scaled) < 0.5) {
        zeros++;
        continue;
      }
      for (; zeros > 15; zeros -= 16) this.#value(ac, 15, 0);
      this.#value(ac, zeros, round(scaled) || 1);
      zeros = 0;
    }
    if (last < 63) this.#value(ac, 0, 0);
  }

  /** Returns the band's bytes, closed by a marker, and begins the next. */
  end(marker: number): Uint8Array {
    const padding = -this.#pendingCount & 7;
    this.#bits((1 << padding) - 1, padding);
    this.#bytes.set([0xff, marker], this.#length);
    const band = this.#bytes.slice(0, this.#length + 2);
    this.#length = 0;
    this.#lastMeans.fill(0);
    return band;
  }

  #value(codes: Int32Array, zeros: number, value: number): void {
    const sign = value >> 31;
    const size = 32 - Math.clz32((value ^ sign) - sign);
    const code = codes[(zeros << 4) | size]!;
    this.#bits(code >> 5, code & 31);
    this.#bits((value + sign) & ((1 << size) - 1), size);
  }

  #bits(bits: number, count: number): void {
    const pending = (this.#pending << count) | bits;
    let left = this.#pendingCount + count;
    for (; left >= 8; left -= 8) {
      const byte = (pending >> (left - 8)) & 255;
      this.#bytes[this.#length++] = byte;
      if (byte === 0xff) this.#bytes[this.#length++] = 0; // Else it would begin a marker.
    }
    this.#pending = pending & 255;
    this.#pendingCount = left;
  }
}

/** The last place in zigzag order that isn't rounded to 0. Most come after it, and this loop passes them quickest. */
function lastCoefficient(block: Float64Array, factors: Float64Array): number {
  let last = 63;
  while (last > 0 && Math.abs(block[ZIGZAG[last]!]! * factors[last]!) < 0.5) last--;
  return last;
}

/** Quicker than `Math.round`, for the range of coefficients. */
const round = (value: number): number => ((value + 4096.5) | 0) - 4096;

/**
 * The cosine transform of eight lines that begin `across` apart, after Arai, Agui and Nakajima. It leaves each
 * frequency with a gain of its own, which quantizing takes off.
 */
function transform(block: Float64Array, across: number, along: number): void {
  for (let line = 0, at = 0; line < 8; line++, at += across) {
    const v0 = block[at]!;
    const v1 = block[at + along]!;
    const v2 = block[at + 2 * along]!;
    const v3 = block[at + 3 * along]!;
    const v4 = block[at + 4 * along]!;
    const v5 = block[at + 5 * along]!;
    const v6 = block[at + 6 * along]!;
    const v7 = block[at + 7 * along]!;

    const outer = v0 + v7 + (v3 + v4);
    const inner = v1 + v6 + (v2 + v5);
    const slope = v0 + v7 - (v3 + v4);
    const bend = (v1 + v6 - (v2 + v5) + slope) * Math.SQRT1_2;
    block[at] = outer + inner;
    block[at + 4 * along] = outer - inner;
    block[at + 2 * along] = slope + bend;
    block[at + 6 * along] = slope - bend;

    const low = v3 - v4 + (v2 - v5);
    const middle = (v2 - v5 + (v1 - v6)) * Math.SQRT1_2;
    const high = v1 - v6 + (v0 - v7);
    const shared = (low - high) * 0.382683433;
    const lowTurned = low * 0.5411961 + shared;
    const highTurned = high * 1.306562965 + shared;
    block[at + along] = v0 - v7 + middle + highTurned;
    block[at + 7 * along] = v0 - v7 + middle - highTurned;
    block[at + 5 * along] = v0 - v7 - middle + lowTurned;
    block[at + 3 * along] = v0 - v7 - middle - lowTurned;
  }
}
