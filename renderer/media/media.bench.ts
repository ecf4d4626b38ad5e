import { execFileSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { scene } from "../planning/testing/documents.ts";
import { ScriptedBridge } from "../testing/bridge.ts";
import { launchBrowser } from "../testing/browser.ts";
import { builtPage } from "../testing/built.ts";
import { frameTimes, nextFrame } from "../testing/frame-times.ts";
import { item, mediaAnswers } from "./testing/answers.ts";

const many = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));

/** 300 entries, the first 100 of them 1080p footage of 4 Mbit/s. */
export async function run(): Promise<void> {
  const film = footage();
  const files = Object.fromEntries(many(100, (index) => [`assets/${index}.mp4`, film]));
  const items = many(300, (index) =>
    index < 100
      ? item(`Film ${index}`, "video", { path: `assets/${index}.mp4` })
      : item(`Sound ${index}`, "sound", { detail: "A soft whoosh" }),
  );
  const scenes = many(30, (index) =>
    scene(`s${index}`, { assets: items.slice(index * 10, index * 10 + 10) }),
  );

  await using launched = await launchBrowser();
  const { browser, site } = launched;
  const page = await browser.newPage({ viewport: { width: 1600, height: 1000 } });
  page.setDefaultTimeout(120_000);
  const { answers } = mediaAnswers({ storyboard: { scenes } }, files);
  const bridge = await ScriptedBridge.open(page, answers, "linux");
  const listing = bridge.hold("files:assets");
  await page.goto(site.add({ pages: builtPage(), files }));
  const request = await listing();
  await page.waitForLoadState("networkidle");

  const start = performance.now();
  const since = () => `${(performance.now() - start).toFixed(0)} ms`;
  request.answer(await answers["files:assets"]!());
  await page.waitForFunction(() => document.querySelectorAll("[role=group][draggable]").length === 300);
  await nextFrame(page);
  console.log(`The list of 300 entries appears after ${since()} (aim: 500 ms)`);
  // They are looked for once: measuring 300 cards in every display frame would slow the page down.
  const inView = await page.evaluateHandle(() =>
    [...document.querySelectorAll("[role=group][draggable]")].filter(
      (card) => card.getBoundingClientRect().top < innerHeight,
    ),
  );
  const count = await page.waitForFunction(
    (cards) => cards.every((card) => card.querySelector("img")?.complete) && cards.length,
    inView,
  );
  console.log(`The ${await count.jsonValue()} frames in view are there after ${since()} (aim: 2000 ms)`);

  await page.getByRole("searchbox").focus();
  await measure(page, "A key in the search", [..."sound 1", ...many(7, () => "Backspace")]);
  await page.locator("[role=group][draggable] > button").first().focus();
  await measure(
    page,
    "A change of selection",
    many(10, () => "Space"),
  );
}

function footage(): Buffer {
  using folder = fs.mkdtempDisposableSync(path.join(os.tmpdir(), "ostrel-bench-"));
  const file = path.join(folder.path, "film.mp4");
  const encode =
    "-v error -f lavfi -i testsrc2=s=1920x1080:r=30:d=4 -preset veryfast -b:v 4M -pix_fmt yuv420p";
  execFileSync("ffmpeg", [...encode.split(" "), file]);
  return fs.readFileSync(file);
}

/** The list follows the search a moment later. "s" is in every entry, "so" in the sounds only. */
function isUpToDate(): boolean {
  const { value } = document.querySelector<HTMLInputElement>("[type=search]")!;
  const count = document.querySelectorAll("[role=group][draggable]").length;
  return count === (value.length <= 1 ? 300 : value.endsWith("1") ? 100 : 200);
}

/** The page's time on the processor for each display frame, with the list drawn after each key. */
async function measure(page: Page, subject: string, keys: string[]): Promise<void> {
  const frames = await frameTimes(page, async () => {
    for (const key of keys) {
      await page.keyboard.press(key);
      await page.waitForFunction(isUpToDate);
      await nextFrame(page);
    }
  });
  const mean = frames.reduce((sum, time) => sum + time, 0) / keys.length;
  console.log(
    `${subject} takes ${mean.toFixed(1)} ms on average; the longest frame ${Math.max(...frames).toFixed(1)} ms (aim: 50 ms)`,
  );
}
