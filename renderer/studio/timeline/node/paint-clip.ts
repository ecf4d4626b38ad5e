import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import { nodeWaveform, type WaveformBars } from "../../../shell/kit/index.ts";
import { NODE_HEIGHT } from "../dimensions.ts";
import { pictures } from "./pictures.ts";

/** Of a clip with a picture, how much of its height the sound takes. */
const WAVE_SHARE = 2 / 3;
/** Pixels. Narrow clips get fewer and wider bars. */
const BAR_WIDTH = 2;
const WIDE_BAR_WIDTH = 4;
const BAR_GAP = 1;
const NARROW_CLIP = 48;
const MIN_TILE_PX = 16;

/**
 * Of the corners, as the styles of the clips' frames have them: flatter on a narrow clip. On the narrowest nobody
 * would see it.
 */
const RADIUS = 5;
const RADIUS_SHARE = 0.12;
const SQUARE_CLIP = 12;

/** A canvas knows no custom properties of styles. */
export interface Colours {
  /** Behind pictures that aren't ready yet, and, on it, behind sounds. */
  ground: string;
  soundGround: string;
  accent: string;
  muted: string;
  shade: string;
  waveOnPicture: string;
}

export interface ClipPainting {
  preview: NodePreview;
  peaks: ReadonlyMap<string, FilePeaks>;
  durationInFrames: number;
  pixelsPerFrame: number;
  /** Where it lies on the canvas, in whole pixels of the screen. */
  left: number;
  width: number;
  height: number;
  /** The part of the canvas that is drawn; a long clip may reach far beyond. */
  from: number;
  to: number;
  isMinimised: boolean;
  isDisabled: boolean;
  opacity: number;
  /** The zoom goes on, and the next drawing comes at once. */
  isForMoment: boolean;
  colours: Colours;
}

export const hasPicture = (preview: NodePreview | undefined): preview is NodePreview =>
  preview !== undefined && preview.visual !== "none" && preview.frames.length > 0;
export const hasSound = (preview: NodePreview | undefined): preview is NodePreview =>
  preview !== undefined && preview.audio.length > 0;

/** What a clip shows and how it sounds, along its length. Its corners are cut later, with all others'. */
export function paintClip(draw: CanvasRenderingContext2D, clip: ClipPainting): void {
  const { preview, height, colours } = clip;
  const [from, to] = seenPart(clip);
  const isSeen = hasPicture(preview);
  draw.globalAlpha = clip.opacity;
  // Even "none" makes the browser look up the canvas' styles, so it is left alone as long as it can be.
  if (clip.isDisabled) draw.filter = "grayscale(1)";
  draw.fillStyle = colours.ground;
  draw.fillRect(from, 0, to - from, height);
  if (!isSeen) {
    draw.fillStyle = colours.soundGround;
    draw.fillRect(from, 0, to - from, height);
  } else if (preview.visual === "static") paintStill(draw, clip);
  else paintTiles(draw, clip);
  if (hasSound(preview)) paintWaveform(draw, clip);
  if (clip.isDisabled) draw.filter = "none";
}

/** Adds what lies outside a clip's round corners. */
export function addCorners(
  corners: Path2D,
  { left, width, height }: Pick<ClipPainting, "left" | "width" | "height">,
): void {
  if (width < SQUARE_CLIP) return;
  corners.rect(left, 0, width, height);
  corners.roundRect(left, 0, width, height, { x: Math.min(RADIUS, RADIUS_SHARE * width), y: RADIUS });
}

/** One picture over the whole clip, which shows its upper part. */
function paintStill(draw: CanvasRenderingContext2D, clip: ClipPainting): void {
  const picture = pictures.nearest(clip.preview.frames, 0, false);
  if (!picture) return;
  const scale = Math.max(clip.width / picture.width, clip.height / picture.height);
  const [from, to] = seenPart(clip);
  const beside = (picture.width * scale - clip.width) / 2;
  const source = (from - clip.left + beside) / scale;
  draw.drawImage(
    picture,
    source,
    0,
    (to - from) / scale,
    clip.height / scale,
    from,
    0,
    to - from,
    clip.height,
  );
}

/** A row of pictures that each show the moment under their own middle. */
function paintTiles(draw: CanvasRenderingContext2D, clip: ClipPainting): void {
  const { preview, left, width, height, pixelsPerFrame } = clip;
  const tile = Math.max(MIN_TILE_PX, Math.round((NODE_HEIGHT - 2) * preview.aspect));
  const [from, to] = seenPart(clip);
  const last = Math.min(Math.ceil(width / tile), Math.ceil((to - left) / tile));
  for (let index = Math.floor((from - left) / tile); index < last; index++) {
    const frame = ((index + 0.5) * tile) / pixelsPerFrame;
    const picture = pictures.nearest(preview.frames, frame, clip.isForMoment);
    const x = left + index * tile;
    // The last one is cut off where the clip ends.
    const room = Math.min(tile, left + width - x);
    if (picture) {
      const scale = Math.max(tile / picture.width, height / picture.height);
      const [beside, above] = [picture.width - tile / scale, picture.height - height / scale];
      draw.drawImage(picture, beside / 2, above / 2, room / scale, height / scale, x, 0, room, height);
    }
    draw.fillStyle = clip.colours.shade;
    if (x > left) draw.fillRect(x - 1, 0, 1, height);
  }
}

/** Bars from the lower edge up. Where nothing sounds, or nothing is known yet, there are none. */
function paintWaveform(draw: CanvasRenderingContext2D, clip: ClipPainting): void {
  const { preview, left, width, height, durationInFrames, colours } = clip;
  const isOnPicture = hasPicture(preview);
  const room = height - 2;
  const waveHeight = isOnPicture ? Math.round(room * WAVE_SHARE) : room - (clip.isMinimised ? 4 : 6);
  const bottom = height - 1;

  const barWidth = width < NARROW_CLIP ? WIDE_BAR_WIDTH : BAR_WIDTH;
  const count = Math.max(1, Math.floor(width / (barWidth + BAR_GAP)));
  // Together they fill the clip, so some are a pixel wider.
  const pitch = width / count;
  const [from, to] = seenPart(clip);
  const first = Math.min(count - 1, Math.floor((from - left) / pitch));
  const bars = Math.min(count, Math.ceil((to - left) / pitch)) - first;

  const levels = levelsOf(preview, { peaks: clip.peaks, durationInFrames, count, first, bars });
  if (isOnPicture) {
    const shade = draw.createLinearGradient(0, bottom - waveHeight, 0, bottom);
    shade.addColorStop(0, "transparent");
    shade.addColorStop(1, colours.shade);
    draw.fillStyle = shade;
    draw.fillRect(from, bottom - waveHeight, to - from, waveHeight);
  }
  draw.fillStyle = clip.isDisabled ? colours.muted : isOnPicture ? colours.waveOnPicture : colours.accent;
  if (!isOnPicture) draw.globalAlpha *= 0.8;
  levels.forEach((level, bar) => {
    if (level === null) return;
    const tall = Math.max(1, Math.round(level * (waveHeight - 1)));
    const start = Math.round((first + bar) * pitch);
    const end = Math.round((first + bar + 1) * pitch) - BAR_GAP;
    draw.fillRect(left + start, bottom - tall, end - start, tall);
  });
}

/** The bars that are asked for, of `count` along the whole clip. */
interface Bars {
  peaks: ReadonlyMap<string, FilePeaks>;
  durationInFrames: number;
  count: number;
  first: number;
  bars: number;
}

const latest = new WeakMap<NodePreview, Bars & { levels: WaveformBars }>();

/** Levels are kept until others are wanted: most drawings change nothing about a clip's sound. */
function levelsOf(preview: NodePreview, wanted: Bars): WaveformBars {
  const known = latest.get(preview);
  const keys = Object.keys(wanted) as (keyof Bars)[];
  if (known && keys.every((key) => known[key] === wanted[key])) return known.levels;
  const { peaks, durationInFrames, count, first, bars } = wanted;
  const framesPerBar = durationInFrames / count;
  // The bars before the first are left out, as if every sound began so much earlier.
  const start = first * framesPerBar;
  const layers = preview.audio.map((layer) => ({ ...layer, startFrame: layer.startFrame - start }));
  const levels = nodeWaveform(layers, peaks, preview.fps, bars * framesPerBar, bars);
  latest.set(preview, { ...wanted, levels });
  return levels;
}

/** From where to where on the canvas. */
const seenPart = ({ left, width, from, to }: ClipPainting) =>
  [Math.max(from, left), Math.min(to, left + width)] as const;
