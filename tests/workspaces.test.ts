import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";

/** Gives the page an edit that it holds back until the process asks for it. */
const holdBackEdit = (page: Page, text: string) =>
  page.evaluate((content) => {
    const save = (event: Event) => {
      (event as CustomEvent).detail.push(window.api.files.write("notes.txt", content));
      removeEventListener("ostrel:save-now", save);
    };
    addEventListener("ostrel:save-now", save);
  }, text);

const open = (page: Page, folder: string) => page.evaluate((root) => window.api.workspace.open(root), folder);
const notes = (folder: string) => fs.readFileSync(path.join(folder, "notes.txt"), "utf8");

test("the last edits of a page are saved where they belong, whatever ends them", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  const [one, two] = [app.folder("One"), app.folder("Two")];

  await open(page, one);
  await holdBackEdit(page, "replaced");
  await open(page, two);
  expect(notes(one)).toBe("replaced");

  await holdBackEdit(page, "closed");
  await app.choose("File", "Close Workspace");
  await expect.poll(() => page.title()).toBe("Ostrel");
  expect(notes(two)).toBe("closed");

  await open(page, one);
  await holdBackEdit(page, "quit");
  await app.quit();
  expect(notes(one)).toBe("quit");
  expect(fs.existsSync(path.join(two, "notes.txt"))).toBe(true);
});

test("a narration window belongs to its editor's video and project", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const editor = await app.window();
  const [one, two] = [app.folder("One"), app.folder("Two")];
  await open(editor, one);
  const slugs = await editor.evaluate(async () => {
    const titles = ["First", "Second"];
    const videos = titles.map((title) => window.api.videos.create({ title, description: "A trial" }));
    return (await Promise.all(videos)).map(({ slug }) => slug);
  });
  expect(slugs).toEqual(["first", "second"]);

  await editor.evaluate(() => window.api.narration.open("first", "s 1"));
  const narration = await app.window("narration&slug=first&section=s+1");
  expect(await narration.evaluate(async () => (await window.api.workspace.current())?.root)).toBe(one);
  // Its own video again: the same window, at the section that was asked for.
  await narration.evaluate(() => window.api.narration.open("first", "s2"));
  await expect.poll(() => narration.evaluate(() => window.heard)).toContainEqual(["onFocusSection", "s2"]);
  await narration.evaluate(() => window.api.narration.open("second"));
  await app.window("narration&slug=second");

  await open(editor, one);
  expect(await app.windows()).toHaveLength(3);
  await open(editor, two);
  await expect.poll(() => app.windows()).toHaveLength(1);
  const problem = editor.evaluate(() => window.api.narration.open("first"));
  await expect(problem).rejects.toThrow();
});

test("a folder that is open elsewhere brings its window to the front", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const first = await app.window();
  const folder = app.folder("Films");
  const link = path.join(app.home, "link");
  fs.symlinkSync(folder, link, "junction");
  await app.choose("File", "New Window");
  await expect.poll(() => app.windows()).toHaveLength(2);
  const [, second] = await app.windows();

  const infos = await Promise.all([open(first, folder), open(second!, link)]);
  expect(infos.filter(Boolean)).toHaveLength(1);

  // A window that closes while its folder opens leaves nothing open: beside an open folder, a copy gets an id of its own.
  const other = app.folder("Other");
  await second!.evaluate((root) => void window.api.workspace.open(root), other);
  await second!.close({ runBeforeUnload: true });
  await expect.poll(() => app.windows()).toHaveLength(1);
  await expect.poll(() => fs.existsSync(path.join(other, ".ostrel/project.db"))).toBe(true);
  const idOfCopy = async () => {
    const copy = fs.mkdtempSync(path.join(app.home, "copy-"));
    fs.cpSync(other, copy, { recursive: true });
    return (await open(first, copy))!.manifest.id;
  };
  const { id } = JSON.parse(fs.readFileSync(path.join(other, ".ostrel/workspace.json"), "utf8"));
  await expect.poll(idOfCopy).toBe(id);
});

test("a page hears of files that change, and its preview of components", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  const folder = app.folder("Films");
  await open(page, folder);
  const snapshot = await page.evaluate(async () => {
    await window.api.videos.create({ title: "Demo", description: "A trial" });
    const file = "videos/demo/video.json";
    const video = JSON.parse(await window.api.files.read(file));
    const clip = {
      id: "card",
      title: "Card",
      type: "component",
      component: "../../components/TitleCard.tsx",
    };
    video.tracks[0].clips = [{ ...clip, props: {}, durationInFrames: 90, gapBeforeFrames: 0 }];
    await window.api.files.write(file, JSON.stringify(video));
    return window.api.studio.open("demo");
  });
  expect(snapshot.modules).toMatchObject([{ id: "components/TitleCard.tsx", code: expect.any(String) }]);

  fs.writeFileSync(path.join(folder, "components/TitleCard.tsx"), "export default () => nothing(");
  const heard = () => page.evaluate(() => window.heard);
  await expect.poll(heard).toContainEqual(["onChanged", expect.objectContaining({ source: "outside" })]);
  await expect
    .poll(heard)
    .toContainEqual([
      "onUpdate",
      expect.objectContaining({ modules: [expect.objectContaining({ code: null })] }),
    ]);
});

test("what pages ask for", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  const page = await app.window();
  await open(page, app.folder("Films"));

  const settings = await page.evaluate(async () => {
    const { api } = window;
    const chosen = await api.app.updateSettings({ serviceUrl: "https://example.com/films/?page=1" });
    return [chosen.serviceUrl, (await api.app.updateSettings({ serviceUrl: undefined })).serviceUrl];
  });
  expect(settings).toEqual(["https://example.com/films", undefined]);

  const link = (url: string) => page.evaluate((one) => window.api.app.openExternal(one), url);
  await link("https://example.com/a?b=c");
  await link("mailto:Ada@example.com");
  for (const url of ["http://example.com", "mailto:a@example.com?subject=x", "https://a b", "file:///etc"]) {
    await expect(link(url)).rejects.toThrow("Only https and mailto links can be opened.");
  }
  expect(app.outside.map(({ target }) => target)).toEqual([
    "https://example.com/a?b=c",
    "mailto:Ada@example.com",
  ]);
});
