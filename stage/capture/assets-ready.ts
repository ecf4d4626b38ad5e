import { isRenderReady, waitForRenderReady } from "../engine/core/index.ts";
import { redrawForFonts } from "../view/fonts.ts";
import { picturesReady, shownPictures } from "./pictures.ts";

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
  if (redrawForFonts()) return assetsReady(timeoutMs);
  // For a picture that fails, a component may show another one, which may fail as well.
  for (let tries = 0; tries < 3 && (await picturesReady(shownPictures(), timeoutMs)); tries++)
    await drawnToTheEnd();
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
