import { isRenderReady, waitForRenderReady } from "../engine/core/index.ts";

/** Resolves when the drawn frame has its fonts, its footage and its images, also those of plain elements. */
export async function assetsReady(timeoutMs: number): Promise<void> {
  await drawnToTheEnd();
  // Reading `ready` lays the page out, so that it also waits for fonts that only this frame asks for. What comes
  // while the frame is held back may ask for more.
  await document.fonts.ready;
  while (!isRenderReady()) {
    await waitForRenderReady({ timeoutMs });
    await drawnToTheEnd();
  }
  await document.fonts.ready;
  const images = plainImages();
  if (images.length === 0) return;
  // One that doesn't come holds nothing back for good.
  const timeout = new Promise((resolve) => setTimeout(resolve, timeoutMs));
  await Promise.race([timeout, Promise.allSettled(images.map((image) => image.decode()))]);
}

/**
 * Components may set their state after a draw, to something measured for one, and are drawn again then. All that is
 * waiting to be done goes before a task in the background; one that does so without end gets a moment only.
 */
const drawnToTheEnd = () =>
  Promise.race([
    scheduler.postTask(() => {}, { priority: "background" }),
    new Promise((resolve) => setTimeout(resolve, 300)),
  ]);

/**
 * Images that only styles and drawings name, by address. The engine lets go of an image that no frame shows, and
 * would load it anew when it comes back: so each is held from its first frame on.
 */
const held = new Map<string, HTMLImageElement>();

function plainImages(): HTMLImageElement[] {
  return [...document.images, ...Array.from(namedImages(), hold)].filter((image) => !image.complete);
}

function hold(address: string): HTMLImageElement {
  let image = held.get(address);
  if (!image) {
    held.set(address, (image = new Image()));
    image.src = address;
  }
  return image;
}

function* namedImages(): Generator<string> {
  for (const { href } of document.querySelectorAll<SVGImageElement>("svg image")) yield href.baseVal;
  const styles = [
    ...Array.from(document.querySelectorAll<HTMLElement>('[style*="url("]'), ({ style }) => style.cssText),
    ...Array.from(document.querySelectorAll("style"), ({ textContent }) => textContent),
  ];
  for (const text of styles) {
    const withoutFonts = text.replace(/@font-face\s*{[^}]*}/g, "");
    // What begins with "#" is a part of the page, such as a gradient.
    for (const [, , address] of withoutFonts.matchAll(/url\(\s*(["']?)([^#].*?)\1\s*\)/g)) yield address!;
  }
}
