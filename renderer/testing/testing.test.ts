import "../api.ts";
import { expect, test } from "vitest";
import { openPage } from "./index.ts";

test("a page asks, is answered out of order, and hears events", async () => {
  const page = await openPage({ answers: { "account:status": () => ({ signedIn: true }) as never } });
  const nextList = page.bridge.hold("videos:list");

  const asked = page.evaluate(async () => {
    const order: string[] = [];
    const ask = (name: string) => window.api.videos.list().then(() => order.push(name));
    await Promise.all([ask("first"), ask("second")]);
    return order;
  });
  const [first, second] = [await nextList(), await nextList()];
  second.answer([]);
  await page.bridge.settled();
  first.answer([]);
  expect(await asked).toEqual(["second", "first"]);

  const refused = page.evaluate(() => window.api.files.read("a").catch((error: Error) => error.message));
  expect(await refused).toBe("The test has no answer for files:read.");

  const sent = await page.evaluate(() =>
    window.api.narration.appendTake("take", new Uint8Array([1, 2])).catch(() => "refused"),
  );
  expect(sent).toBe("refused");
  expect(page.bridge.requests("narration:appendTake")).toEqual([["take", new Uint8Array([1, 2])]]);

  await page.evaluate(() => window.api.app.onOpenSettings((section) => (document.title = section ?? "none")));
  await page.bridge.push("app:openSettings", "general");
  expect(await page.title()).toBe("general");
});
