import type { Page } from "playwright-core";
import { afterAll, onTestFinished } from "vitest";
import { ScriptedBridge, type Answers } from "./bridge.ts";
import { launchBrowser, type SiteBrowser } from "./browser.ts";
import { builtPage, builtStage } from "./built.ts";

export interface OpenPageOptions {
  /** What the process answers. */
  answers?: Answers;
  /**
   * A `*.fixture.tsx` below `renderer/` that shows something of its own through `showPage`.
   * Without one it is the app's page.
   */
  module?: string;
  /** Route of the page, the part of its address behind "#". */
  hash?: string;
  /** Of the window, in pixels. */
  size?: { width: number; height: number };
  /** The system's theme. */
  theme?: "light" | "dark";
  reducedMotion?: boolean;
  /** The operating system, as Node names it. */
  platform?: NodeJS.Platform;
  /** Workspace files that the page can load, by their path. */
  files?: Record<string, Uint8Array>;
  /** Whether the page can frame a stage, which runs components. */
  stage?: boolean;
  /** Further switches for the browser, such as a fake microphone. */
  switches?: string[];
  /** Whether the test drives the page's timers: time then stands still until `page.clock.runFor`. */
  clock?: boolean;
}

/** A page of the browser, closed when the test ends. */
export interface TestPage extends Page {
  bridge: ScriptedBridge;
}

const browsers = new Map<string, Promise<SiteBrowser>>();

/** One browser serves all tests of a file that ask for the same switches. */
function start(switches: string[]) {
  const key = switches.join(" ");
  if (!browsers.has(key)) browsers.set(key, launchBrowser(switches));
  return browsers.get(key)!;
}

afterAll(async () => {
  for (const launched of await Promise.all(browsers.values())) await launched[Symbol.asyncDispose]();
});

/**
 * Opens the built page, waits until it has drawn something, and fails the test when the page throws. Elements are found by role and name, as people and
 * assistive technology find them.
 */
export async function openPage(options: OpenPageOptions = {}): Promise<TestPage> {
  const { answers = {}, module, hash, size, theme, reducedMotion, platform = "linux", files } = options;
  const { browser, site } = await start(options.switches ?? []);
  const stage = options.stage ? builtStage : undefined;
  const context = await browser.newContext({
    viewport: size ?? { width: 1240, height: 760 },
    colorScheme: theme ?? "light",
    reducedMotion: reducedMotion ? "reduce" : "no-preference",
  });
  const errors: Error[] = [];
  onTestFinished(async () => {
    await context.close();
    if (errors.length > 0) throw new AggregateError(errors, `The page threw: ${errors[0]!.message}`);
  });
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);

  const page = await context.newPage();
  page.setDefaultTimeout(60_000);
  page.on("pageerror", (error) => errors.push(error));
  const bridge = await ScriptedBridge.open(page, answers, platform);
  if (options.clock) await page.clock.install();
  await page.goto(site.add({ pages: builtPage(module), files, stage }) + (hash ? `#${hash}` : ""));
  await page.locator("#root > *").first().waitFor({ state: "attached" });
  if (options.clock) await page.clock.pauseAt(Date.now() + 3_600_000);
  return Object.assign(page, { bridge });
}
