import type { Page } from "playwright-core";
import { ScriptedBridge } from "../../testing/bridge.ts";
import { launchBrowser } from "../../testing/browser.ts";
import { builtPage } from "../../testing/built.ts";
import { frameTimes, percentile, smoothness } from "../../testing/frame-times.ts";

/** Milliseconds. Less than this is a frame in which the browser found nothing to do. */
const IDLE_MS = 1;
/** Of each gesture the best round counts: other programs only ever slow it down. */
const ROUNDS = 3;

/** An hour with 200 clips, on a large window: how long the page works for each display frame of a gesture. */
export async function run(): Promise<void> {
  await using launched = await launchBrowser();
  const { browser, site } = launched;
  const page = await browser.newPage({ viewport: { width: 1920, height: 1000 } });
  await ScriptedBridge.open(page, { "studio:save": () => ({ ok: true }) }, "linux");
  const built = builtPage("studio/timeline/timeline.fixture.tsx");
  await page.goto(`${site.add({ pages: built })}#video=long`);
  await page.getByRole("button", { name: "Footage 1", exact: true }).waitFor();
  // Pictures come in one after another, and code gets faster with use.
  await page.waitForTimeout(2000);
  await zoom(page, -7);
  await zoom(page, 7);
  await page.waitForTimeout(500);

  const gestures: [name: string, run: () => Promise<void>][] = [
    ["Zooming in", () => zoom(page, -7)],
    ["Panning", () => turn(page, 150, 40, 0)],
    ["Dragging a clip", () => drag(page)],
    ["Playing", () => play(page)],
    ["Zooming out", () => zoom(page, 7)],
  ];
  const best = new Map<string, number[]>();
  for (let round = 0; round < ROUNDS; round++) {
    for (const [name, gesture] of gestures) {
      const times = (await frameTimes(page, gesture)).filter((time) => time > IDLE_MS);
      const before = best.get(name);
      if (!before || percentile(times, 0.95) < percentile(before, 0.95)) best.set(name, times);
    }
  }
  for (const [name, times] of best) console.log(`${name}: ${smoothness(times)}`);
}

/** Turns the wheel over the lanes. */
async function turn(page: Page, times: number, x: number, y: number) {
  await page.mouse.move(1100, 850);
  for (let time = 0; time < times; time++) await page.mouse.wheel(x, y);
}

async function zoom(page: Page, by: number) {
  await page.keyboard.down("Control");
  await turn(page, 120, 0, by);
  await page.keyboard.up("Control");
}

/** Takes hold of a clip that can be seen, and moves it to and fro over all lanes. */
async function drag(page: Page) {
  const [x, y] = await page.evaluate(() => {
    const inView = [...document.querySelectorAll("[data-clip]")]
      .map((clip) => clip.getBoundingClientRect())
      .find(({ left, width }) => left > 300 && left + width < innerWidth)!;
    return [inView.x + inView.width / 2, inView.y + inView.height / 2] as const;
  });
  await page.mouse.move(x, y);
  await page.mouse.down();
  for (let step = 0; step < 150; step++) {
    await page.mouse.move(x + 400 * Math.sin(step / 20), y + 90 * Math.sin(step / 9));
  }
  await page.mouse.up();
  if (!(await page.evaluate(() => window.editor.state.canUndo))) throw new Error("No clip was dragged.");
}

const play = (page: Page) =>
  page.evaluate(async () => {
    const start = performance.now();
    const from = window.player.state.frame;
    for (let frame = from; frame < from + 150;) {
      await new Promise(requestAnimationFrame);
      frame = from + Math.floor(((performance.now() - start) / 1000) * 30);
      window.player.seek(frame);
    }
  });
