/*
 * Drives the welcome screen in a real page against prepared bridge answers. One test follows a
 * failing open of an existing workspace, then the removal of a missing one.
 */
import { expect, test } from "vitest";
import type { Listed, RecentWorkspace } from "../../../../src/shared/app/settings.ts";
import { appAnswers, openPage } from "../../../testing/index.ts";

/**
 * The folder path is built from the name, so "Films" gives "/home/ada/Films", which the assertions
 * below rely on.
 */
const recent = (name: string, exists = true): Listed<RecentWorkspace> => ({
  root: `/home/ada/${name}`,
  name,
  exists,
  lastOpenedAt: new Date().toISOString(),
});

test("recent workspaces open, unless they are gone: those can be removed", async () => {
  const page = await openPage({
    answers: appAnswers({
      "workspace:recent": () => [recent("Films"), recent("Trip", false)],
      "workspace:removeRecent": () => [recent("Films")],
    }),
  });
  // Holding the request keeps the screen busy, so the disabled buttons can be checked before the
  // failure releases them.
  const open = page.bridge.hold("workspace:open");
  const films = page.getByRole("button", { name: "Films", exact: true });
  await films.click();
  const opening = await open();
  expect(opening.args).toEqual(["/home/ada/Films"]);
  expect(await page.getByRole("button", { name: "New workspace…" }).isDisabled()).toBe(true);
  opening.fail("Folder not found: /home/ada/Films");
  await page.getByText("Folder not found: /home/ada/Films").waitFor();
  expect(await page.getByRole("button", { name: "New workspace…" }).isEnabled()).toBe(true);

  const trip = page.getByRole("listitem").filter({ hasText: "Trip" });
  await trip.getByText("Missing").waitFor();
  expect(await trip.getByRole("button", { name: "Trip", exact: true }).isDisabled()).toBe(true);
  await trip.hover();
  await trip.getByRole("button", { name: "Remove Trip from recent" }).click();
  // The row goes because the prepared removal answer lists only Films.
  await trip.waitFor({ state: "detached" });
  expect(page.bridge.requests("workspace:removeRecent")).toEqual([["/home/ada/Trip"]]);
});
