import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { PLAIN_PAGE, startOstrel, type Ostrel } from "./harness/index.ts";

/** Where the workspaces lie that the windows show; null for a window without one. */
const openFolders = async (app: Ostrel) => {
  const ask = async () => (await window.api.workspace.current())?.root ?? null;
  const roots = await Promise.all((await app.windows()).map((page) => page.evaluate(ask)));
  return roots.map((root) => root && fs.realpathSync(root)).toSorted();
};

test("from the first start to an open workspace, and back to it at the next start", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  expect(await page.title()).toBe("Ostrel");

  const films = app.folder("Films");
  app.answerDialogs([films]);
  await app.choose("File", "New Workspace…");
  await expect.poll(() => page.title()).toBe("Films — Ostrel");
  expect(app.dialogs).toMatchObject([
    { kind: "open", options: { kind: "folder", button: "Create workspace" } },
  ]);
  expect(fs.readdirSync(films)).toEqual([".ostrel", "assets", "components", "videos"]);
  expect(await page.evaluate(() => window.api.workspace.recent())).toMatchObject([
    { root: films, exists: true },
  ]);
  await expect.poll(() => app.menu("File", "Open Recent")).toMatchObject([{ label: "Films", detail: films }]);
  await page.evaluate(() => window.api.app.updateSettings({ reopenLastWorkspace: true }));

  await app.quit();
  await app.start();
  await expect.poll(() => openFolders(app)).toEqual([films]);
  expect(app.output.match(/\[startup\]/g)).toHaveLength(2);
});

test("several starts become one app: each folder in a window of its own, one broken, one missing", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const folders = ["One", "Three", "Two"].map((name) => app.folder(name));
  const [, three, two] = folders;
  const broken = app.folder("Broken", { ".ostrel/workspace.json": "[]" });
  const link = path.join(app.home, "link");
  fs.symlinkSync(two!, link, "junction");
  app.answerDialogs(0, 0);

  const codes = await Promise.all([
    app.startAgain(["--open-workspace", "One"], { cwd: app.home }),
    ...[broken, two!, link, three!, two!, path.join(app.home, "Gone")].map((folder) =>
      app.startAgain(["--open-workspace", folder]),
    ),
  ]);

  expect(codes).toEqual(Array(codes.length).fill(0));
  await expect.poll(() => openFolders(app)).toEqual(folders);
  const shown = () => JSON.stringify(app.dialogs);
  await expect.poll(shown).toContain("workspace.json doesn't describe a workspace");
  await expect.poll(shown).toContain(`Gone\\" can't be found.`);
  expect(app.dialogs).toHaveLength(2);
});
