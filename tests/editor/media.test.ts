import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { failure } from "../../local-service/index.ts";
import { item } from "../../renderer/media/testing/answers.ts";
import { scene, script, section } from "../../renderer/planning/testing/documents.ts";
import { picture } from "../../renderer/planning/testing/open-tab.ts";
import { Workspace } from "../../src/main/workspace/index.ts";
import { findMedia, mediaItems, type Storyboard } from "../../src/shared/workspace/storyboard.ts";
import { startOstrel } from "../harness/index.ts";

const CLIPS = "/api/v1/gateway/video-model";
const SOUNDS = "/api/v1/elevenlabs/v1/sound-generation";

test("brings a planned storyboard to all ready, while items are moved and another program writes", async () => {
  await using app = await startOstrel();
  const folder = app.folder("Films");
  const workspace = Workspace.init(folder);
  const formats = [{ id: "small", aspectRatio: "16:9", width: 480, height: 270 }];
  const { slug } = workspace.createVideo({ title: "Leaves", description: "Sugar.", formats });
  for (const stage of ["brief", "script", "storyboard"] as const) workspace.db.approve(slug, stage);
  const rachel = { id: "r", name: "Rachel", voiceId: "21m00Tcm4TlvDq8ikWAM" };
  workspace.saveScript(slug, script([rachel], [section("s", "r")]));
  const video = { model: "wan-3.0", resolution: "480p", duration: 2 };
  workspace.saveStoryboard(slug, {
    media: [
      item("Onward", "generated-video", { video: { ...video, continuesFrom: "Opening" } }),
      item("Whoosh", "sound"),
    ],
    scenes: [
      scene("Leaf", { sectionIds: ["s"], assets: [item("Opening", "generated-video", { video })] }),
      scene("Tree", { assets: [item("Sky", "image"), item("Logo", "reference")] }),
    ],
  });
  workspace.close();
  const file = path.join(folder, "videos", slug, "storyboard.json");
  const stored = (): Storyboard => JSON.parse(fs.readFileSync(file, "utf8"));
  const paid = (route: string) =>
    app.service.requests.filter((request) => request.path.includes(route)).length;

  await app.signIn();
  app.answerDialogs([folder]);
  await app.choose("File", "Open Workspace…");
  const page = await app.window();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const card = (name: string) => page.getByRole("group", { name, exact: true });
  const see = (text: string) => page.getByText(text, { exact: true }).waitFor();

  app.service.script(`POST ${SOUNDS}`, failure(402, { message: "No credits are left." }));
  await button("Generate missing (5)").click();
  await page.getByText("No credits are left.").waitFor();
  await see("Generated 4 items");
  expect([paid(CLIPS), paid("text-to-speech"), paid(SOUNDS)]).toEqual([2, 1, 1]);
  expect(app.service.requests.find(({ path }) => /gateway|elevenlabs/.test(path))!.path).toContain(
    "text-to-speech",
  );
  await card("Onward").locator("img").waitFor();

  // The item is moved, and the file rewritten, while the service works on it.
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<undefined>()];
  app.service.script(`POST ${SOUNDS}`, () => (asked.resolve(), answer.promise));
  await card("Whoosh").getByRole("button", { name: "Generate" }).click();
  await asked.promise;
  await card("Whoosh").getByRole("button", { name: "Whole video" }).click();
  fs.writeFileSync(file, fs.readFileSync(file, "utf8").replace('"title": "Leaf"', '"title": "A leaf"'));
  await page.getByRole("menuitemcheckbox", { name: "Scene 2: Tree" }).click();
  answer.resolve(undefined);
  await card("Whoosh").getByRole("button", { name: "Play" }).waitFor();
  await expect.poll(() => findMedia(stored(), "Whoosh")!.sceneNumber).toBe(2);
  expect(stored().scenes[0]!.title).toBe("A leaf");

  const logo = path.join(app.folder("Desk", { "logo.png": picture() }), "logo.png");
  app.answerDialogs([logo]);
  await card("Logo").getByRole("button", { name: "Import" }).click();
  await card("Logo").locator("img").waitFor();

  // Dragged out of another program, a file has no path.
  const dataTransfer = await page.evaluateHandle(
    (bytes) => {
      const transfer = new DataTransfer();
      transfer.items.add(new File([new Uint8Array(bytes)], "map.final.png"));
      return transfer;
    },
    [...picture()],
  );
  await card("Logo").dispatchEvent("drop", { dataTransfer });
  await see("Added 1 file to media");
  await button("map.final").waitFor();
  await button("Generate missing").waitFor();
  expect(mediaItems(stored()).map(({ asset }) => fs.existsSync(path.join(folder, asset.path!)))).toEqual(
    Array(6).fill(true),
  );

  for (const name of ["map.final", "Opening"]) await button(name).press("Space");
  await button("Remove").click();
  await see("Removed 2 items from media");
  expect(mediaItems(stored())).toHaveLength(4);
  expect(findMedia(stored(), "Onward")!.asset.video).toEqual(video);
  expect(fs.existsSync(path.join(folder, "assets/images/map.final.png"))).toBe(true);
});
