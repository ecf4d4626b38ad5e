import type { VideoFormat } from "./schema/manifest.ts";

export interface FormatPreset extends VideoFormat {
  label: string;
  hint: string;
}

/** The first one is a new video's format when none is chosen. */
export const FORMAT_PRESETS: readonly [FormatPreset, ...FormatPreset[]] = [
  {
    id: "16x9",
    aspectRatio: "16:9",
    width: 1920,
    height: 1080,
    label: "Landscape HD",
    hint: "YouTube, web, presentations",
  },
  {
    id: "16x9-4k",
    aspectRatio: "16:9",
    width: 3840,
    height: 2160,
    label: "Landscape 4K",
    hint: "Large screen, broadcast",
  },
  {
    id: "9x16",
    aspectRatio: "9:16",
    width: 1080,
    height: 1920,
    label: "Vertical",
    hint: "Reels, Shorts, TikTok, Stories",
  },
  {
    id: "1x1",
    aspectRatio: "1:1",
    width: 1080,
    height: 1080,
    label: "Square",
    hint: "Instagram, LinkedIn, Facebook feed",
  },
  {
    id: "4x5",
    aspectRatio: "4:5",
    width: 1080,
    height: 1350,
    label: "Portrait",
    hint: "Instagram, LinkedIn feed",
  },
];

export const toFormat = ({ id, aspectRatio, width, height }: FormatPreset): VideoFormat => ({
  id,
  aspectRatio,
  width,
  height,
});

/** What people call a format: "Landscape HD", or "Custom" for a size of their own. */
export const formatLabel = ({ width, height }: VideoFormat) =>
  FORMAT_PRESETS.find((preset) => preset.width === width && preset.height === height)?.label ?? "Custom";

const gcd = (a: number, b: number): number => (b === 0 ? a : gcd(b, a % b));

/** Whether a side has a length that can be drawn and encoded, in pixels. Fractions are rounded when stored. */
export const isValidDimension = (pixels: number) =>
  Number.isFinite(pixels) && pixels >= 240 && pixels <= 7680;

/** The format of a size that someone typed, with even sides. A preset's size gives the preset's id. */
export function customFormat(width: number, height: number): VideoFormat {
  const even = (side: number) => Math.round(side / 2) * 2;
  const size = { width: even(width), height: even(height) };
  const preset = FORMAT_PRESETS.find((known) => known.width === size.width && known.height === size.height);
  if (preset) return { id: preset.id, aspectRatio: preset.aspectRatio, ...size };
  const divisor = gcd(size.width, size.height);
  return {
    id: `${size.width}x${size.height}`,
    aspectRatio: `${size.width / divisor}:${size.height / divisor}`,
    ...size,
  };
}

/** The formats as they are stored. Throws a sentence for the user when they can't be. */
export function validateFormats(formats: readonly VideoFormat[]): VideoFormat[] {
  if (formats.length === 0) throw new Error("A video needs at least one format.");
  const ids = new Set<string>();
  return formats.map(({ id, aspectRatio, width, height }) => {
    if (!isValidDimension(width) || !isValidDimension(height)) {
      throw new Error(`Invalid size ${width}×${height}. Use 240–7680 pixels.`);
    }
    if (ids.has(id)) throw new Error(`Duplicate format: ${id}`);
    ids.add(id);
    return { id, aspectRatio, width: Math.round(width), height: Math.round(height) };
  });
}
