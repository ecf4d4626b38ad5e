import type { Images, Size } from "../../../platform/contract.ts";
import { isComponentClip, type VideoManifest } from "../../../shared/schema/browser.ts";
import { allClipPlacementsFromManifest } from "../../../shared/schema/placements.ts";
import type { RenderWindow } from "../stage/render-window.ts";

/** Pictures are compared by the means of squares with this side. */
const SQUARE = 8;
/** Edges drawn with other rounding stay below this, of 255; anything missing or misplaced is far above it. */
const TOLERANCE = 8;
/** A long clip is checked once in so many seconds. */
const CHECK_SECONDS = 10;

/** The canvas has drawn a frame otherwise than a screenshot shows it, for a reason that the page doesn't know. */
export class CanvasMismatch extends Error {
  override name = "CanvasMismatch";
}

/** The frames that tell whether a video comes out right: the middle of every clip, or of each part of a long one. */
function tellingFrames(manifest: VideoManifest): Set<number> {
  const clips = allClipPlacementsFromManifest(manifest).filter(({ clip }) => isComponentClip(clip));
  return new Set(
    clips.flatMap(({ from, durationInFrames }) => {
      const length = Math.ceil(durationInFrames / (CHECK_SECONDS * manifest.fps));
      return Array.from(
        { length },
        (_, part) => from + Math.floor(((part + 0.5) * durationInFrames) / length),
      );
    }),
  );
}

/**
 * Returns the function that draws frames the quick way, and compares the telling ones with a screenshot as it comes
 * to them: what a canvas can draw depends on the browser's version. It throws a `CanvasMismatch` when they differ.
 */
export function checkedPictures(manifest: VideoManifest, size: Size, images: Images) {
  const telling = tellingFrames(manifest);
  return async (window: RenderWindow, frame: number): Promise<Uint8Array> => {
    const picture = await window.canvasPicture(frame);
    if (!picture) return window.capture("jpeg");
    if (telling.has(frame) && !(await lookAlike(picture, await window.screenshot(frame), size, images))) {
      throw new CanvasMismatch();
    }
    return picture;
  };
}

async function lookAlike(one: Uint8Array, other: Uint8Array, size: Size, images: Images): Promise<boolean> {
  const squares = { width: Math.ceil(size.width / SQUARE), height: Math.ceil(size.height / SQUARE) };
  const [a, b] = await Promise.all([images.decode(one, squares), images.decode(other, squares)]);
  return a.pixels.every((value, index) => Math.abs(value - b.pixels[index]!) <= TOLERANCE);
}
