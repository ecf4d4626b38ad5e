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
  for (const name of ["4K", "Vertical"]) {
    // The choice follows the focus only while the key is down.
    await page.keyboard.down("ArrowRight");
    await page.getByRole("radio", { name, checked: true }).waitFor();
    await page.keyboard.up("ArrowRight");
  }
  await reach(page, "Create video", "Enter");

  await page.getByRole("tab", { name: "Brief", selected: true }).waitFor();
  await page.getByRole("button", { name: TITLE }).waitFor();
  const folder = path.join(films, "videos/how-leaves-eat-light");
  const manifest = JSON.parse(fs.readFileSync(path.join(folder, "video.json"), "utf8"));
  expect(manifest).toMatchObject({ title: TITLE, formats: [{ id: "9x16" }] });
  expect(fs.readFileSync(path.join(folder, "brief.md"), "utf8")).toContain("A minute about sugar.");
});
