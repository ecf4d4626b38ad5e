import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";

const ADA = "ada@example.com";
const status = (page: Page) => page.evaluate(() => window.api.account.status());

test("a sign-in lasts over a restart, until the service ends it or the person does", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  let page = await app.window();
  expect(await status(page)).toMatchObject({ signedIn: false, serviceUrl: app.service.url });
  await app.signIn(ADA);
  const accepted = await status(page);
  expect(accepted).toMatchObject({ signedIn: true, email: ADA, termsAccepted: true });

  await app.quit();
  await app.start();
  page = await app.window();
  expect(await status(page)).toEqual(accepted);
  await page.evaluate(() => window.api.account.openWeb("/account"));
  await app.choose("Legal", "Privacy Policy");
  await expect.poll(() => app.outside).toHaveLength(2);
  expect(app.outside[1]!.target).toBe(`${app.service.url}/privacy`);

  app.service.accounts.expire(ADA);
  const refused = page.evaluate(() => window.api.account.openWeb("/account"));
  await expect(refused).rejects.toThrow("sign-in has expired");
  const heard = await page.evaluate(() => window.heard.slice(-2));
  expect(heard).toMatchObject([
    ["onChanged", { signedIn: false }],
    ["onIssue", { code: "invalid_key", actions: ["sign_in"] }],
  ]);

  await app.signIn(ADA);
  expect(await page.evaluate(() => window.api.account.signOut())).toMatchObject({ signedIn: false });
  await app.quit();
  await app.start();
  expect(await status(await app.window())).toMatchObject({ signedIn: false, email: null });
});
