import type { CanvasPicture } from "../../src/shared/stage-protocol.ts";
import { videoFrames } from "../engine/media/registry.ts";
import { evictOldStills } from "./decode-cache.ts";
import { JpegEncoder } from "./jpeg-encoder.ts";

/**
 * Gets the picture out of the page without a screenshot: it stands inside a canvas, which draws it and hands it
 * out, for a fraction of the work.
 */

/** The engine's own additions to canvases, where they are switched on. */
type DrawingContext = CanvasRenderingContext2D & {
  drawElementImage(element: Element, x: number, y: number): void;
};
type PaintEvent = Event & { changedElements: Element[] };
type PaintingCanvas = HTMLCanvasElement & {
  onpaint: ((event: PaintEvent) => void) | null;
  requestPaint(): void;
};

/** The picture is drawn in strips whose layers take so many bytes: larger ones get fresh memory every time. */
const STRIP_BYTES = 900_000;

const picture = document.getElementById("root")!;
let canvas: PaintingCanvas | undefined;
/** The picture may look otherwise than the one that was handed out last. */
let hasChanged = true;
let painted: () => void = () => undefined;
let encoder: JpegEncoder | undefined;

/** Whether a canvas would draw all that the page shows now. It leaves out other canvases and backdrop filters. */
export function fitsCanvas(): boolean {
  if (!("drawElementImage" in CanvasRenderingContext2D.prototype)) return false;
  // What a component has put beside the picture's root isn't drawn with it.
  if ((canvas ?? picture).nextElementSibling || picture.querySelector("canvas")) return false;
  const parts = document.querySelector("style") ? [null, "::before", "::after"] : [null];
  return !picture
    .querySelectorAll("*")
    .values()
    .some((element) => parts.some((part) => getComputedStyle(element, part).backdropFilter !== "none"));
}

/** Moves the picture into a canvas, or back onto the page. Returns whether it has moved. */
export function standInCanvas(inside: boolean): boolean {
  if (inside === (canvas !== undefined)) return false;
  if (canvas) {
    canvas.replaceWith(picture);
    canvas = undefined;
    return true;
  }
  canvas = document.createElement("canvas") as PaintingCanvas;
  canvas.setAttribute("layoutsubtree", "");
  canvas.onpaint = ({ changedElements }) => {
    hasChanged ||= changedElements.length > 0;
    painted();
  };
  picture.replaceWith(canvas);
  canvas.append(picture);
  hasChanged = true;
  return true;
}

/** The picture as it stands in its canvas. */
export async function canvasPicture(quality: number): Promise<CanvasPicture> {
  const target = canvas!;
  const { width, height } = document.getElementById("qx-frame")!.getBoundingClientRect();
  if (target.width !== width || target.height !== height) {
    Object.assign(target, { width, height });
    hasChanged = true;
  }
  await new Promise<void>((resolve) => {
    painted = resolve;
    target.requestPaint();
  });
  // Players may look otherwise without the canvas hearing of it.
  if (!hasChanged && !picture.querySelector("video, iframe")) return { state: "same" };
  hasChanged = false;

  // Read back for every frame, so it is best kept out of the graphics memory.
  const context = target.getContext("2d", { alpha: false, willReadFrequently: true }) as DrawingContext;
  const rows = Math.max(1, Math.floor(STRIP_BYTES / (4 * width)));
  for (let top = 0; top < height; top += rows) {
    context.save();
    context.beginPath();
    context.rect(0, top, width, rows);
    context.clip();
    context.drawElementImage(picture, 0, 0);
    context.restore();
  }
  const jpeg = await encode(target, quality);
  if (Object.keys(videoFrames()).length > 0) await evictOldStills();
  return jpeg ? { state: "new", jpeg: jpeg.toBase64() } : { state: "same" };
}

async function encode(source: HTMLCanvasElement, quality: number): Promise<Uint8Array | null> {
  // Of all ways to a canvas's pixels, only this one fills memory that is already there.
  const frame = new VideoFrame(source, { timestamp: 0 });
  try {
    const { width, height } = source;
    const format = { width, height, quality, blueFirst: frame.format!.startsWith("BGR") };
    if (JSON.stringify(encoder?.format) !== JSON.stringify(format)) encoder = new JpegEncoder(format);
    await frame.copyTo(encoder!.pixels);
  } finally {
    frame.close();
  }
  return encoder!.encode();
}
