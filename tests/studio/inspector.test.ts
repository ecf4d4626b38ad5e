import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { Workspace } from "../../src/main/workspace/index.ts";
import { STAGES } from "../../src/shared/workspace/workflow.ts";
import { startOstrel } from "../harness/index.ts";

const PROPS = {
  title: "Hello",
  note: "A text that is long enough to be shown on several lines.",
  accent: "#cc0000",
  size: 40,
  shown: true,
  logo: "assets/images/old.svg",
  tags: ["red"],
  _audio: { gain: -6 },
  _background: { mode: "blur", blur: 60 },
};

/** A video with one clip, ready to be edited. Returns the path of its file. */
function prepareVideo(folder: string): string {
  const workspace = Workspace.init(folder);
  const { slug } = workspace.createVideo({ title: "Sunset", description: "Red.", formats: [] });
  workspace.writeText("components/card.tsx", "export default ({ title }) => <h1>{title}</h1>;");
  workspace.writeText("assets/images/new.svg", '<svg xmlns="http://www.w3.org/2000/svg" />');
  const file = `videos/${slug}/video.json`;
  const clip = { id: "card", title: "Card", type: "component", component: "../../components/card.tsx" };
  const tracks = [{ id: "main", clips: [{ ...clip, props: PROPS, durationInFrames: 60 }] }];
  workspace.writeText(file, JSON.stringify({ ...JSON.parse(workspace.readText(file)), tracks }));
  for (const { id } of STAGES) workspace.db.approve(slug, id);
  workspace.close();
  return path.join(folder, file);
}

test("everything that the inspector changes is found in the video's file", async () => {
  await using app = await startOstrel();
  const folder = app.folder("Films");
  const file = prepareVideo(folder);
  await app.signIn();
  app.answerDialogs([folder]);
  await app.choose("File", "Open Workspace…");
  const page = await app.window();
  await page.getByRole("tab", { name: "Video" }).click();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  await button("Card").click();

  await field("Title").fill("Opening");
  await field("Duration").click();
  await page.keyboard.type("1.5");
  await page.getByRole("slider", { name: "Volume" }).press("End");
  await page.getByRole("slider", { name: "Rumble" }).press("ArrowUp");
  await field("title").fill("Good evening");
  await field("note").fill("Two\nlines");
  await field("accent").fill("#00aa00");
  await field("size").fill("48");
  await page.getByRole("switch", { name: "shown" }).click();
  await button("Choose an image for logo").click();
  await page.getByRole("option", { name: "new.svg" }).dblclick();
  await button("Add item").click();
  await field("1").fill("green");

  // Another tab takes the panel away with what is still being typed.
  await field("Title").fill("The opening");
  await page.getByRole("tab", { name: "Settings" }).click();
  const clip = () => JSON.parse(readFileSync(file, "utf8")).tracks[0].clips[0];
  await expect.poll(clip).toMatchObject({
    title: "The opening",
    durationInFrames: 45,
    props: {
      title: "Good evening",
      note: "Two\nlines",
      accent: "#00aa00",
      size: 48,
      shown: false,
      logo: "assets/images/new.svg",
      tags: ["red", "green"],
      _audio: { gain: 12, rumbleHz: 5 },
      _background: PROPS._background,
    },
  });
  expect(Object.keys(clip().props)).toEqual(Object.keys(PROPS));
});
