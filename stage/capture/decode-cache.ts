/**
 * The browser keeps the last 1000 images that canvases have drawn, decoded, however large they are. A still of footage
 * is never drawn again, yet each would take fresh memory, which on virtual machines costs ten times the decoding.
 * No call empties that cache. So tiny fillers take its places: old stills drop out, and new ones get their memory.
 * Pictures look the same without this, and in a browser that caches otherwise.
 */

/** They are parts of one image: each part that is drawn smaller is cached on its own. */
const FILLERS = 992;
/** Each is drawn again every fourth frame, so whatever every frame shows is newer, and stays. */
const FILLERS_PER_FRAME = FILLERS / 4;

let fillers: { image: HTMLImageElement; context: OffscreenCanvasRenderingContext2D } | undefined;
let drawn = 0;

/** Called after each frame with footage. */
export async function evictOldStills(): Promise<void> {
  const { image, context } = (fillers ??= await createFillers());
  for (const end = drawn + FILLERS_PER_FRAME; drawn < end; drawn++) {
    context.drawImage(image, drawn % FILLERS, 0, 2, 2, 0, 0, 1, 1);
  }
  context.getImageData(0, 0, 1, 1); // A canvas draws only when it is read.
}

async function createFillers() {
  const image = new Image();
  image.src = Object.assign(document.createElement("canvas"), { width: FILLERS + 1, height: 2 }).toDataURL();
  await image.decode();
  const context = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  context.imageSmoothingQuality = "high";
  return { image, context };
}
