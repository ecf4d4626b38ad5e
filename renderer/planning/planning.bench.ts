import type { Page } from "playwright-core";
import { ScriptedBridge } from "../testing/bridge.ts";
import { launchBrowser } from "../testing/browser.ts";
import { builtPage } from "../testing/built.ts";
import { frameTimes, nextFrame } from "../testing/frame-times.ts";
import {
  brief,
  planningAnswers,
  scene,
  script,
  section,
  voice,
  type Documents,
} from "./testing/documents.ts";

const SENTENCE = "Leaves turn **light** into sugar, and the rest of us live on what they have left over. ";
const TYPED = "the quick brown fox jumps over a lazy dog ".repeat(3).slice(0, 100);
const many = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));

/** Typing in long documents, and how soon long lists appear. Times are the page's own, on the processor. */
export async function run(): Promise<void> {
  await using launched = await launchBrowser();
  const { browser, site } = launched;
  const open = async (stage: keyof Documents, documents: Partial<Documents>) => {
    const page = await browser.newPage({ viewport: { width: 1600, height: 1000 } });
    const bridge = await ScriptedBridge.open(page, planningAnswers(stage, documents).answers, "linux");
    await page.goto(site.add({ pages: builtPage() }));
    return Object.assign(page, { bridge });
  };

  const body = many(
    101,
    (index) => `## Topic ${index}\n\n${SENTENCE.repeat(3)}\n\n- One point\n- Another`,
  ).join("\n\n");
  const briefPage = await open("brief", { brief: brief(body) });
  await briefPage.locator(".brief-text > p").nth(5).click();
  await type(briefPage, `a brief of ${body.length} characters`);

  const sections = many(200, (index) => section(`s${index}`, "ann", { text: SENTENCE }));
  const scriptPage = await open("script", { script: script([voice("Ann")], sections) });
  await scriptPage.locator("ol textarea").first().click();
  await type(scriptPage, "a script of 200 sections");

  const libraryPage = await open("script", { script: script([voice("Ann")], sections.slice(0, 1)) });
  const browsing = libraryPage.bridge.hold("voice:browse");
  await libraryPage.getByRole("button", { name: "Ann", exact: true }).click();
  await libraryPage.getByRole("menuitem", { name: "Use a voice" }).click();
  const request = await browsing();
  const voices = many(30, (index) => ({ voiceId: `voice-${index}`, name: `Voice ${index}` }));
  await appear(libraryPage, "30 new orbs", "[aria-label=Voices] li", () =>
    request.answer({ voices, hasMore: false, totalCount: 30 }),
  );

  const boardPage = await open("storyboard", {});
  await boardPage.getByText("Plan the storyboard").waitFor();
  boardPage.bridge.answer("videos:getStoryboard", () => ({
    scenes: many(60, (index) => scene(`s${index}`, { keyPoint: SENTENCE })),
  }));
  await appear(boardPage, "60 scene cards", "[aria-label=Scenes] li", () =>
    boardPage.bridge.push("workspace:changed", { paths: ["videos/trip/storyboard.json"], source: "outside" }),
  );
}

/** Each key gets a display frame of its own, so the longest frames are the keystrokes. */
async function type(page: Page, subject: string): Promise<void> {
  await page.keyboard.type("warming up ");
  const frames = await frameTimes(page, async () => {
    for (const key of TYPED) await page.keyboard.press(key).then(() => nextFrame(page));
  });
  const longest = frames.sort((a, b) => b - a);
  console.log(
    `A keystroke in ${subject}: half take ${longest[50]!.toFixed(1)} ms, 95 of 100 ${longest[5]!.toFixed(1)} ms (aim: 16 ms)`,
  );
  await page.close();
}

async function appear(page: Page, subject: string, selector: string, start: () => unknown): Promise<void> {
  await nextFrame(page);
  const frames = await frameTimes(page, async () => {
    await start();
    await page.waitForFunction((wanted) => !!document.querySelector(wanted), selector);
    await nextFrame(page);
  });
  console.log(
    `${subject} appear in ${frames.reduce((sum, time) => sum + time, 0).toFixed(0)} ms (aim: 300 ms)`,
  );
  await page.close();
}
