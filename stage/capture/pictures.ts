import { workspacePath } from "../../src/shared/clip-audio.ts";
import { recordedAddress } from "../engine/media/source.ts";
import { reportStageError } from "../reports.ts";

/**
 * Images that only styles and drawings name, by address. The engine lets go of an image that no frame shows, and
 * would load it anew when it comes back: so each is held from its first frame on.
 */
const held = new Map<string, HTMLImageElement>();

/** The images of the drawn frame, also those of plain elements, styles and drawings. */
export const shownPictures = (): HTMLImageElement[] => [
  ...document.images,
  ...Array.from(namedPictures(), hold),
];

function hold(address: string): HTMLImageElement {
  let image = held.get(address);
  if (!image) {
    held.set(address, (image = new Image()));
    image.src = address;
  }
  return image;
}

/** Parts of a style whose addresses are those of fonts, of other styles, or of nothing. */
const NO_PICTURES = /\/\*[^]*?\*\/|@font-face\s*{[^}]*}|@(?:import|namespace)[^;]*;/g;

function* namedPictures(): Generator<string> {
  for (const { href } of document.querySelectorAll<SVGImageElement>("svg image")) yield href.baseVal;
  const styles = [
    ...Array.from(document.querySelectorAll<HTMLElement>('[style*="url("]'), ({ style }) => style.cssText),
    ...Array.from(document.querySelectorAll("style"), ({ textContent }) => textContent),
  ];
  for (const text of styles) {
    const pictures = text.replace(NO_PICTURES, "");
    // What begins with "#" is a part of the page, such as a gradient.
    for (const [, , address] of pictures.matchAll(/url\(\s*(["']?)([^#].*?)\1\s*\)/g)) yield address!;
  }
}

/** Resolves when images can be drawn, and reports those that can't. One that doesn't come holds nothing back for good. */
export async function picturesReady(images: Iterable<HTMLImageElement>, timeoutMs: number): Promise<void> {
  // One that can't be read has no size either, and a drawing need not have one.
  const open = Array.from(images).filter(({ complete, naturalWidth }) => !complete || naturalWidth === 0);
  if (open.length === 0) return;
  const timeout = new Promise((resolve) => setTimeout(resolve, timeoutMs));
  await Promise.race([timeout, Promise.all(open.map((image) => image.decode().catch(() => report(image))))]);
}

/** Addresses of photos that were looked at. */
const seenPhotos = new Set<string>();

/** Reports photos of which only a part was copied. The browser draws what there is, and leaves the rest see-through. */
export async function reportCutPhotos(images: Iterable<HTMLImageElement>): Promise<void> {
  for (const image of images) {
    const { currentSrc } = image;
    if (!/^[^?#]*\.jpe?g($|[?#])/i.test(currentSrc) || seenPhotos.has(currentSrc)) continue;
    seenPhotos.add(currentSrc);
    // Not the element itself, which may be showing another picture by now.
    const photo = new Image();
    photo.src = currentSrc;
    const isWhole = await photo.decode().then(
      () => isOpaque(photo),
      () => true, // Reported as one that can't be shown at all.
    );
    if (!isWhole) report(photo);
  }
}

/** Looks at the corners: the file's last row may be any side of a photo that was taken upright. */
function isOpaque(photo: HTMLImageElement): boolean {
  const [right, bottom] = [photo.naturalWidth - 1, photo.naturalHeight - 1];
  const context = new OffscreenCanvas(4, 1).getContext("2d")!;
  [0, right].forEach((x, column) =>
    [0, bottom].forEach((y, row) => context.drawImage(photo, x, y, 1, 1, column * 2 + row, 0, 1, 1)),
  );
  const { data } = context.getImageData(0, 0, 4, 1);
  return [3, 7, 11, 15].every((alpha) => data[alpha]! > 0);
}

function report(image: HTMLImageElement): void {
  // Without a source there is nothing to show, and another source may have come meanwhile.
  if (!image.currentSrc || !image.complete || hasErrorHandler(image)) return;
  const address = recordedAddress(image.currentSrc);
  const file = workspacePath(address) ?? address.slice(0, 100);
  const reason = "It is missing, damaged, or in a format such as HEIC that has to be converted first.";
  reportStageError({ kind: "async", file, message: `The picture ${file} can't be shown. ${reason}` });
}

/** Whether the component deals with a failure itself. React keeps an element's props on the element. */
const hasErrorHandler = (image: HTMLImageElement): boolean =>
  image.onerror !== null ||
  Object.entries(image).some(([key, props]) => key.startsWith("__reactProps$") && props.onError);
