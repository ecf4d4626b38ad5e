import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { PLAIN_PAGE, startOstrel, type Ostrel } from "./harness/index.ts";

const ADA = "ada@example.com";
const status = (page: Page) => page.evaluate(() => window.api.account.status());

async function signIn(app: Ostrel, page: Page): Promise<void> {
  await page.evaluate((email) => window.api.account.sendCode(email), ADA);
  const code = app.service.accounts.codeFor(ADA)!;
  await page.evaluate(([email, code]) => window.api.account.verify(email!, code!), [ADA, code]);
}

test("a sign-in lasts over a restart, until the service ends it or the person does", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  let page = await app.window();
  expect(await status(page)).toMatchObject({ signedIn: false, serviceUrl: app.service.url });
  await signIn(app, page);
  const accepted = await page.evaluate(() => window.api.account.acceptTerms());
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

  await signIn(app, page);
  expect(await page.evaluate(() => window.api.account.signOut())).toMatchObject({ signedIn: false });
  await app.quit();
  await app.start();
  expect(await status(await app.window())).toMatchObject({ signedIn: false, email: null });
});
