import type { CanvasPicture } from "../src/shared/stage-protocol.ts";

/**
 * Gets the picture out of the page without a screenshot: it stands inside a canvas, which draws it and hands it
 * out, for half the work. A few things come out differently there, so whoever uses this compares with screenshots
 * first.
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

let canvas: PaintingCanvas | undefined;
/** The picture looks otherwise than the one that was handed out last. */
let hasChanged = true;
let painted: () => void = () => undefined;

/** Moves the picture into a canvas, or back onto the page. False when this engine can't draw it there. */
export function standInCanvas(inside: boolean): boolean {
  if (!("drawElementImage" in CanvasRenderingContext2D.prototype)) return false;
  const picture = document.getElementById("root")!;
  if (inside && !canvas) {
    canvas = document.createElement("canvas") as PaintingCanvas;
    canvas.setAttribute("layoutsubtree", "");
    canvas.style.display = "block";
    canvas.onpaint = ({ changedElements }) => {
      hasChanged ||= changedElements.length > 0;
      painted();
    };
    picture.replaceWith(canvas);
    canvas.append(picture);
    hasChanged = true;
    pixels = new Int32Array();
  } else if (!inside && canvas) {
    canvas.replaceWith(picture);
    canvas = undefined;
  }
  return true;
}

/** The picture as it stands, drawn in strips of so many rows. */
export async function canvasPicture(quality: number, rows: number): Promise<CanvasPicture> {
  if (!canvas) throw new Error("The picture doesn't stand in a canvas.");
  const target = canvas;
  const picture = target.firstElementChild as HTMLElement;
  const { width, height } = document.getElementById("qx-frame")!.getBoundingClientRect();
  if (target.width !== width || target.height !== height) {
    Object.assign(target, { width, height });
    hasChanged = true;
  }
  await new Promise<void>((resolve) => {
    painted = resolve;
    target.requestPaint();
  });
  if (holdsForeignPictures()) return { state: "unfit" };
  if (!hasChanged && !holdsPlayers()) return { state: "same" };
  hasChanged = false;

  // Read back for every frame, so it is best kept out of the graphics memory.
  const context = target.getContext("2d", { alpha: false, willReadFrequently: true }) as DrawingContext;
  for (let top = 0; top < height; top += rows) {
    context.save();
    context.beginPath();
    context.rect(0, top, width, Math.min(rows, height)); // An endless one would be ignored.
    context.clip();
    context.drawElementImage(picture, 0, 0);
    context.restore();
  }
  if (!(await pixelsChanged(target))) return { state: "same" };
  const jpeg = await new Promise<Blob | null>((resolve) => target.toBlob(resolve, "image/jpeg", quality));
  if (!jpeg) throw new Error("The picture is too large for a canvas.");
  return { state: "new", jpeg: (await jpeg.bytes()).toBase64() };
}

/** The pixels of the picture that was handed out last, and room for the next. */
let pixels = new Int32Array();
let nextPixels = new Int32Array();

/** A motion that fades out goes on long after anybody can see it. Looking is quicker than encoding. */
async function pixelsChanged(canvas: HTMLCanvasElement): Promise<boolean> {
  const picture = new VideoFrame(canvas, { timestamp: 0 });
  try {
    const size = picture.allocationSize() / 4;
    if (nextPixels.length !== size) nextPixels = new Int32Array(size);
    await picture.copyTo(nextPixels);
  } finally {
    picture.close();
  }
  if (isEqual(pixels, nextPixels)) return false;
  [pixels, nextPixels] = [nextPixels, pixels];
  return true;
}

function isEqual(one: Int32Array, other: Int32Array): boolean {
  if (one.length !== other.length) return false;
  for (let index = 0; index < one.length; index++) if (one[index] !== other[index]) return false;
  return true;
}

const canvases = document.getElementsByTagName("canvas");
const frames = document.getElementsByTagName("iframe");
const videos = document.getElementsByTagName("video");

/** Another canvas, or something beside the picture's root: neither is sure to be drawn. */
const holdsForeignPictures = () => canvases.length > 1 || canvas!.nextElementSibling !== null;

/** What may look otherwise without the canvas hearing of it. */
const holdsPlayers = () => videos.length > 0 || frames.length > 0;
