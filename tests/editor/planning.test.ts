/*
 * Takes one video's plan from brief to storyboard in the running app, while the test writes to the
 * same files as a second program would. The workspace is made in the test's own process and
 * closed; from then on the test reaches it only as files on disk. Outside changes land beside
 * edits made in the window, and the checks that follow want both kept. The stages build on each
 * other: the scene at the end refers to the script section that was added from outside.
 */
import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { Workspace } from "../../src/main/workspace/index.ts";
import { startOstrel } from "../harness/index.ts";

const TABLE = "| Shot | Seconds |\n|---|---|\n| Leaf | 4 |";

test("from a brief to a narrated script and a storyboard with frames, while another program writes too", async () => {
  await using app = await startOstrel();
  const folder = app.folder("Films");
  const workspace = Workspace.init(folder);
  workspace.createVideo({
    title: "Leaves",
    description: "Sugar.",
    formats: [{ id: "small", aspectRatio: "16:9", width: 480, height: 270 }],
  });
  workspace.close();
  const file = (name: string) => path.join(folder, "videos/leaves", name);
  const text = (name: string) => fs.readFileSync(file(name), "utf8");
  const json = (name: string) => JSON.parse(text(name));
  // `change` edits the parsed content in place, and what it returns is ignored. The whole file is
  // then written back, so the calls below first poll until the file holds what they build on.
  const changeOutside = (name: string, change: (content: any) => void) => {
    const content = json(name);
    change(content);
    fs.writeFileSync(file(name), JSON.stringify(content));
  };
  await app.signIn();
  app.answerDialogs([folder]);
  await app.choose("File", "Open Workspace…");
  const page = await app.window();
  const tab = page.locator("#editor-body");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const choose = (name: string) => page.getByRole("menuitem", { name }).click();

  await tab.getByText("Sugar.").waitFor();
  const theirs = text("brief.md").replace("Sugar.", `Sugar from light.\n\n${TABLE}`);
  fs.writeFileSync(file("brief.md"), theirs);
  // The typing below must start from the outside text, so the window has to show it first.
  await tab.locator(".assistant-changed", { hasText: "Sugar from light." }).waitFor();
  await tab.getByText("After watching, the viewer can…").click();
  // The "…" is a single character: one Backspace takes it away, and the typed words then make "can
  // explain it."
  await page.keyboard.press("End");
  await page.keyboard.press("Backspace");
  await page.keyboard.type(" explain it.");
  // This compares the whole file, so the table from outside must come through the edit unchanged
  // to the byte.
  await expect.poll(() => text("brief.md")).toBe(theirs.replace("can…", "can explain it."));
  await button("Approve brief").click();

  await button("Add section").last().click();
  await tab.getByLabel("Section text").fill("Leaves eat light.");
  await tab.getByRole("listitem").getByRole("button", { name: "Rachel" }).click();
  await choose("Use a voice");
  const isla = page.getByRole("listitem").filter({ hasText: "Isla" });
  await isla.getByRole("button", { name: "Use", exact: true }).click();
  await expect.poll(() => json("script.json").speakers).toMatchObject([{ name: "Isla" }]);
  changeOutside("script.json", ({ sections }) =>
    sections.push({ ...sections[0], id: "theirs", text: "They make sugar." }),
  );
  // Nothing waits for the outside section to appear, so this edit may start from a script without
  // it. The check below still wants exactly two sections, in this order.
  await tab.getByLabel("Section text").first().fill("Leaves eat sunlight.");
  await button("Section actions").first().click();
  await choose("Generate narration");
  await tab.getByRole("listitem").getByRole("button", { name: "Play" }).click();
  await tab.locator("[data-state=spoken]", { hasText: "sunlight." }).waitFor();
  expect(json("script.json").sections).toMatchObject([
    { text: "Leaves eat sunlight.", audio: expect.stringMatching(/\.mp3$/) },
    { text: "They make sugar." },
  ]);
  await button("Approve script").click();

  await button("Add scene").last().click();
  await button("Open scene 01: New scene").click();
  await page.getByLabel("Title", { exact: true }).fill("A leaf");
  // Until the first save there may be no file; `false` isn't 1 either, so the poll goes on.
  await expect
    .poll(() => fs.existsSync(file("storyboard.json")) && json("storyboard.json").scenes.length)
    .toBe(1);
  // A media item without an id must read the same twice, or no save would get through.
  changeOutside("storyboard.json", ({ scenes: [scene] }) =>
    Object.assign(scene, { sectionIds: ["theirs"], assets: [{ kind: "image", title: "Sky" }] }),
  );
  await page.getByRole("tab", { name: "Visual" }).click();
  await button("Generate frame").click();
  await button("Regenerate").waitFor();
  // An image that hasn't loaded, or can't be, has a natural width of 0. The element alone would
  // prove nothing.
  await expect
    .poll(() =>
      page
        .getByRole("dialog")
        .locator("img")
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBeGreaterThan(0);
  await expect
    .poll(() => json("storyboard.json").scenes)
    .toMatchObject([
      { title: "A leaf", sectionIds: ["theirs"], assets: [{ title: "Sky" }], image: expect.any(String) },
    ]);

  // A file that can't be read isn't replaced, and the edit waits for it.
  const good = text("storyboard.json");
  fs.writeFileSync(file("storyboard.json"), "{ half");
  await page.getByLabel("Title", { exact: true }).fill("A green leaf");
  await button("Save changes").click();
  await page.getByText("Your changes are kept here until they can be saved.").waitFor();
  expect(text("storyboard.json")).toBe("{ half");
  // The restored file still says "A leaf", and nobody presses Save again, so the new title can
  // only come from the edit that was kept.
  fs.writeFileSync(file("storyboard.json"), good);
  await expect.poll(() => json("storyboard.json").scenes[0].title).toBe("A green leaf");
});
