import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startOstrel, type Ostrel } from "../harness/index.ts";

const ADA = "ada@example.com";
const TITLE = "How leaves eat light";

/** The code that the service has mailed, once it has. */
async function mailedCode(app: Ostrel): Promise<string> {
  await expect.poll(() => app.service.accounts.codeFor(ADA)).toBeTruthy();
  return app.service.accounts.codeFor(ADA)!;
}

/** What the journey leads to, on screen and on disk. */
async function expectFirstVideo(page: Page, workspace: string) {
  await page.getByRole("tab", { name: "Brief", selected: true }).waitFor();
  await page.getByRole("button", { name: TITLE }).waitFor();
  const folder = path.join(workspace, "videos/how-leaves-eat-light");
  const manifest = JSON.parse(fs.readFileSync(path.join(folder, "video.json"), "utf8"));
  expect(manifest).toMatchObject({ title: TITLE, formats: [{ id: "9x16" }] });
  expect(fs.readFileSync(path.join(folder, "brief.md"), "utf8")).toContain("A minute about sugar.");
}

test("from an empty machine to a first video, by mouse", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await page.getByLabel("Email").fill(ADA);
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByLabel("Digit 1 of 8").click();
  await page.keyboard.type(await mailedCode(app));
  await page.getByRole("checkbox").click();
  await page.getByRole("button", { name: "Agree and continue" }).click();

  const films = app.folder("Films");
  app.answerDialogs([films]);
  await page.getByRole("button", { name: "New workspace…" }).click();
  await page.getByLabel("Title").fill(TITLE);
  await page.getByLabel("Description").fill("A minute about sugar.");
  await page.getByRole("radio", { name: "Vertical" }).click();
  await page.getByRole("button", { name: "Create video" }).click();
  await expectFirstVideo(page, films);
});

/** Tabs on to a control and presses a key there. */
async function reach(page: Page, name: string, key?: string) {
  const wanted = page.getByLabel(name).or(page.getByRole("button", { name })).first();
  await wanted.waitFor();
  for (let presses = 0; presses < 30; presses++) {
    if (await wanted.evaluate((element) => element === document.activeElement)) {
      if (key) await page.keyboard.press(key);
      return;
    }
    await page.keyboard.press("Tab");
  }
  throw new Error(`The keyboard doesn't reach "${name}".`);
}

test("from an empty machine to a first video, by keyboard alone", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await reach(page, "Email");
  await page.keyboard.type(ADA);
  await page.keyboard.press("Enter");
  await reach(page, "Digit 1 of 8");
  await page.keyboard.type(await mailedCode(app));
  await reach(page, "I have read and agree", "Space");
  await reach(page, "Agree and continue", "Enter");

  const films = app.folder("Films");
  app.answerDialogs([films]);
  await reach(page, "New workspace…", "Enter");
  await reach(page, "Title");
  await page.keyboard.type(TITLE);
  await reach(page, "Description");
  await page.keyboard.type("A minute about sugar.");
  await page.keyboard.press("Tab");
  // Held as long as a finger does.
  for (const _ of ["4K", "Vertical"]) await page.keyboard.press("ArrowRight", { delay: 60 });
  await reach(page, "Create video", "Enter");
  await expectFirstVideo(page, films);
});
