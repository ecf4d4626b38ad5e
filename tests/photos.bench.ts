import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { Workspace } from "../src/main/workspace/index.ts";
import { startOstrel } from "./harness/index.ts";

const COUNT = 200;

/** A library of phone photos: 12 megapixels and 3 MB each. */
export async function run(): Promise<void> {
  await using app = await startOstrel();
  const root = app.folder("Photos");
  const workspace = Workspace.init(root);
  workspace.createVideo({ title: "Summer", description: "By the sea" });
  workspace.close();
  const images = app.folder("Photos/assets/images");
  const [first, ...others] = Array.from({ length: COUNT }, (_, index) => path.join(images, `${index}.jpg`));
  const noise = { type: "gaussian", mean: 120, sigma: 22 } as const;
  const create = { width: 4000, height: 3000, channels: 3, background: "white", noise } as const;
  await sharp({ create }).jpeg().toFile(first!);
  for (const other of others) fs.linkSync(first!, other);

  await app.signIn();
  app.answerDialogs([root]);
  await app.choose("File", "Open Workspace…");
  const page = await app.window();
  await page.getByRole("tab", { name: "Assets" }).waitFor();

  const opened = await longestFreeze(page, async () => {
    await page.getByRole("tab", { name: "Assets" }).click();
    await inViewAreShown(page);
  });
  console.log(`A list of ${COUNT} photos opens: ${opened}`);
  const scrolled = await longestFreeze(page, async () => {
    const list = page.getByRole("tabpanel").getByRole("list");
    for (let row = 0; row < COUNT; row += 8) {
      await list.getByRole("listitem").nth(row).scrollIntoViewIfNeeded();
      await page.waitForTimeout(50);
    }
    await inViewAreShown(page);
  });
  console.log(`It is scrolled to its end: ${scrolled}`);
}

const inViewAreShown = (page: Page) =>
  page.waitForFunction(() => {
    const pictures = [...document.querySelectorAll<HTMLImageElement>("[role=tabpanel] li img")];
    const inView = pictures.filter((picture) => {
      const { top, bottom } = picture.getBoundingClientRect();
      return bottom > 0 && top < innerHeight;
    });
    return inView.length > 0 && inView.every(({ complete }) => complete);
  });

/** Between two display frames, while something runs. */
async function longestFreeze(page: Page, run: () => Promise<unknown>): Promise<string> {
  const freeze = await page.evaluateHandle(() => {
    const measured = { longest: 0, isOver: false };
    let before = performance.now();
    const next = () => {
      const now = performance.now();
      measured.longest = Math.max(measured.longest, now - before);
      before = now;
      if (!measured.isOver) requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
    return measured;
  });
  const start = performance.now();
  await run();
  const seconds = (performance.now() - start) / 1000;
  const longest = await freeze.evaluate((measured) => {
    measured.isOver = true;
    return measured.longest;
  });
  return `all in view after ${seconds.toFixed(1)} s, the longest freeze ${longest.toFixed(0)} ms (aim: 500 ms)`;
}
