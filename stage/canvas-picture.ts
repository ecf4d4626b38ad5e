/**
 * Gets the picture out of the page without a screenshot: it stands inside a canvas, which draws it and hands it
 * out. That takes half the time. What elements draw by themselves, such as a canvas in the picture, can be
 * missing, so whoever uses this compares with a screenshot first.
 */

/** The engine's own addition to canvases, where it is switched on. */
type DrawingContext = CanvasRenderingContext2D & {
  drawElementImage(element: Element, x: number, y: number): void;
};
type PaintingCanvas = HTMLCanvasElement & { onpaint: (() => void) | null; requestPaint(): void };

let canvas: PaintingCanvas | undefined;

/** Moves the picture into a canvas, or back onto the page. False when this engine can't draw it there. */
export function standInCanvas(inside: boolean): boolean {
  if (!("drawElementImage" in CanvasRenderingContext2D.prototype)) return false;
  const picture = document.getElementById("root")!;
  if (inside && !canvas) {
    canvas = document.createElement("canvas") as PaintingCanvas;
    canvas.setAttribute("layoutsubtree", "");
    canvas.style.display = "block";
    picture.replaceWith(canvas);
    canvas.append(picture);
  } else if (!inside && canvas) {
    canvas.replaceWith(picture);
    canvas = undefined;
  }
  return true;
}

/** The picture as it stands, as the text of a JPEG in base 64. */
export async function canvasJpeg(quality: number): Promise<string> {
  if (!canvas) throw new Error("The picture doesn't stand in a canvas.");
  const target = canvas;
  const picture = target.firstElementChild as HTMLElement;
  const { width, height } = document.getElementById("qx-frame")!.getBoundingClientRect();
  if (target.width !== width || target.height !== height) Object.assign(target, { width, height });
  // Read back for every frame, so it is best kept out of the graphics memory.
  const context = target.getContext("2d", { alpha: false, willReadFrequently: true }) as DrawingContext;
  await new Promise<void>((resolve) => {
    target.onpaint = () => resolve();
    target.requestPaint();
  });
  target.onpaint = null;
  context.drawElementImage(picture, 0, 0);
  return target.toDataURL("image/jpeg", quality).replace(/^[^,]*,/, "");
}
