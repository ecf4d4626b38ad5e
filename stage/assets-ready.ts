import { waitForRenderReady } from "./engine/core/index.ts";

/** Addresses in styles that have been loaded once; the engine keeps them for later frames. */
const seen = new Set<string>();

/** Resolves when the drawn frame has its fonts, its footage and its images, also those of plain elements. */
export async function assetsReady(timeoutMs: number): Promise<void> {
  // Reading `ready` lays the page out, so that it also waits for fonts that only this frame asks for.
  await document.fonts.ready;
  await Promise.all([waitForRenderReady({ timeoutMs }), within(timeoutMs, plainImages())]);
}

function plainImages(): Promise<unknown> {
  const waits: Promise<unknown>[] = [];
  for (const image of document.images) if (!image.complete) waits.push(image.decode());
  for (const element of document.querySelectorAll<HTMLElement>('[style*="url("]')) {
    for (const [, , address] of element.style.cssText.matchAll(/url\((["']?)(.*?)\1\)/g)) {
      if (!address || seen.has(address)) continue;
      seen.add(address);
      const image = new Image();
      image.src = address;
      waits.push(image.decode());
    }
  }
  return Promise.allSettled(waits);
}

/** A plain image that doesn't come holds nothing back for good. */
const within = (timeoutMs: number, work: Promise<unknown>) =>
  Promise.race([work, new Promise((resolve) => setTimeout(resolve, timeoutMs))]);
