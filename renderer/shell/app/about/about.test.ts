import { expect, test } from "vitest";
import { appAnswers, openPage, updates } from "../../../testing/index.ts";

test("About tells the version, leads out, and closes", async () => {
  const page = await openPage({
    hash: "about",
    size: { width: 920, height: 640 },
    answers: appAnswers({
      "app:openExternal": () => {
        throw new Error("Only https and mailto links can be opened.");
      },
      "account:openPublic": () => {},
      "app:closeWindow": () => {},
    }),
  });
  await page.getByText("Version 1.0.0").waitFor();
  await page.getByText("Up to date").waitFor();
  expect(await page.title()).toBe("About Ostrel");
  await page.bridge.push("updates:status", updates({ state: "downloaded", dismissed: true }));
  await page.getByText("Update available").waitFor();
  await page.bridge.push("updates:status", updates({ state: "error" }));
  await page.getByText("Update available").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "FAQ" }).click();
  await page.getByRole("button", { name: "AI Usage Policy" }).click();
  expect(await page.bridge.received("account:openPublic", 2)).toEqual([["/faq"], ["/ai-usage"]]);
  await page.getByRole("button", { name: "Get support" }).click();
  await page.getByText("Only https and mailto links can be opened.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Close", exact: true }).click();
  expect(await page.bridge.received("app:closeWindow", 2)).toHaveLength(2);
});
