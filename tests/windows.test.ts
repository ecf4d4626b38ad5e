import { expect, test } from "vitest";
import { silence } from "../local-service/index.ts";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";

test("menu commands act on main windows only, and wait for a new one to listen", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const first = await app.window();
  await app.choose("Help", "About Ostrel");
  const about = await app.window("about");
  await app.choose("Help", "About Ostrel");
  // Still at work when it has closed, and when the next command comes.
  app.service.script("POST /api/v1/auth/send-code", silence);
  await first.evaluate(() => void window.api.account.sendCode("ada@example.com"));
  await first.close({ runBeforeUnload: true });
  await expect.poll(() => app.windows()).toEqual([about]);
  await expect.poll(() => app.windowCount()).toBe(1);

  await app.choose("File", "Settings…");
  const second = await app.window();
  await expect.poll(() => second.evaluate(() => window.heard)).toContainEqual(["onOpenSettings", undefined]);
  expect(await about.evaluate(() => window.heard)).toEqual([]);

  await second.evaluate(() => window.api.app.updateSettings({ theme: "dark" }));
  const heard = ["onSettings", expect.objectContaining({ theme: "dark" })];
  await expect.poll(() => about.evaluate(() => window.heard)).toEqual([heard]);
});

test("a window has the size of what it shows, unless the person has sized it since", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  const place = () => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
  await page.evaluate((root) => window.api.workspace.open(root), app.folder("One"));
  await expect.poll(place).toEqual([60, 30, 1480, 940]);
  const chromium = await page.context().newCDPSession(page);
  const { windowId } = await chromium.send("Browser.getWindowForTarget");
  await chromium.send("Browser.setWindowBounds", { windowId, bounds: { width: 1000, height: 700 } });
  await page.evaluate((root) => window.api.workspace.open(root), app.folder("Two"));
  await page.evaluate(() => window.api.app.setLayout("restore"));
  expect((await place()).slice(2)).toEqual([1000, 700]);
  await page.evaluate(() => window.api.workspace.close());
  await expect.poll(place).toEqual([320, 180, 960, 640]);
});
