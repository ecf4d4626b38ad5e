import { waitForRenderReady } from "./engine/core/index.ts";

/** Resolves when the drawn frame has its fonts, its footage and its images, also those of plain elements. */
export async function assetsReady(timeoutMs: number): Promise<void> {
  // Reading `ready` lays the page out, so that it also waits for fonts that only this frame asks for. What comes
  // while the frame is held back may ask for more.
  await document.fonts.ready;
  await waitForRenderReady({ timeoutMs });
  await document.fonts.ready;
  const images = plainImages();
  if (images.length === 0) return;
  // One that doesn't come holds nothing back for good.
  const timeout = new Promise((resolve) => setTimeout(resolve, timeoutMs));
  await Promise.race([timeout, Promise.allSettled(images.map((image) => image.decode()))]);
}

/** Addresses in styles that have been loaded once; the engine keeps them for later frames. */
const seen = new Set<string>();

function plainImages(): HTMLImageElement[] {
  const images = [...document.images].filter((image) => !image.complete);
  for (const element of document.querySelectorAll<HTMLElement>('[style*="url("]')) {
    for (const [, , address] of element.style.cssText.matchAll(/url\((["']?)(.*?)\1\)/g)) {
      if (!address || seen.has(address)) continue;
      seen.add(address);
      const image = new Image();
      image.src = address;
      images.push(image);
    }
  }
  return images;
}
