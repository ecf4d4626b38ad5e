import type { Images, Size } from "../../../platform/contract.ts";
import { isComponentClip, type VideoManifest } from "../../../shared/schema/browser.ts";
import { allClipPlacementsFromManifest } from "../../../shared/schema/placements.ts";
import { UnfitForCanvas, type CaptureWay, type RenderWindow } from "../stage/render-window.ts";

/** Pictures are compared by the means of squares with this side. */
const SQUARE = 8;
/** Edges drawn with other rounding stay below this, of 255; anything missing or misplaced is far above it. */
const TOLERANCE = 8;

/** Layers of this many bytes are drawn in memory that is used again and again. */
const SMALL_LAYER = 900_000;

/** The frames that tell whether a video comes out right: where something begins, and the middle of every clip. */
export function tellingFrames(
  manifest: VideoManifest,
  starts: readonly number[],
  durationInFrames: number,
): number[] {
  const middles = allClipPlacementsFromManifest(manifest)
    .filter(({ clip }) => isComponentClip(clip))
    .map((clip) => clip.from + Math.floor(clip.durationInFrames / 2));
  const frames = [...starts, ...middles].filter((frame) => frame < durationInFrames);
  return [...new Set(frames)].sort((a, b) => a - b);
}

/**
 * The quickest way that shows all the given frames as a screenshot does. All windows take part, and all capture by
 * that way afterwards.
 */
export async function chooseWay(
  windows: readonly RenderWindow[],
  frames: readonly number[],
  { size, images, signal }: { size: Size; images: Images; signal: AbortSignal },
): Promise<CaptureWay> {
  const strips = { rows: Math.max(1, Math.floor(SMALL_LAYER / (4 * size.width))) };
  const candidates = [strips, { rows: size.height }].map((way) => ({ way, isRight: true, spent: 0 }));
  const setAll = async (way: CaptureWay) => {
    const able = await Promise.all(windows.map((window) => window.captureBy(way)));
    return able.every(Boolean);
  };
  /** Each window looks at frames of its own. */
  const inTurns = (look: (window: RenderWindow, frame: number) => Promise<void>) =>
    Promise.all(
      windows.map(async (window, turn) => {
        for (let index = turn; index < frames.length; index += windows.length) {
          signal.throwIfAborted();
          await look(window, frames[index]!);
        }
      }),
    );

  const right = new Map<number, Uint8Array>();
  await setAll("screenshot");
  await inTurns(async (window, frame) => void right.set(frame, await window.picture(frame)));
  for (const candidate of candidates) {
    candidate.isRight = await setAll(candidate.way);
    await inTurns(async (window, frame) => {
      if (!candidate.isRight) return;
      const start = performance.now();
      const picture = await window.picture(frame).catch((error) => {
        if (error instanceof UnfitForCanvas) return null;
        throw error;
      });
      candidate.spent += performance.now() - start;
      candidate.isRight &&= picture !== null && (await lookAlike(right.get(frame)!, picture, size, images));
    });
  }
  const [best] = candidates.filter(({ isRight }) => isRight).sort((a, b) => a.spent - b.spent);
  const way = best?.way ?? "screenshot";
  await setAll(way);
  return way;
}

async function lookAlike(one: Uint8Array, other: Uint8Array, size: Size, images: Images): Promise<boolean> {
  const squares = { width: Math.ceil(size.width / SQUARE), height: Math.ceil(size.height / SQUARE) };
  const [a, b] = await Promise.all([images.decode(one, squares), images.decode(other, squares)]);
  return a.pixels.every((value, index) => Math.abs(value - b.pixels[index]!) <= TOLERANCE);
}
