import fs from "node:fs";
import sharp from "sharp";
import { beforeEach, expect, test } from "vitest";
import { hasLinks } from "../../../../tests/system.ts";
import { briefBlock } from "../prompt/documents.ts";
import { buildSystemPrompt } from "../prompt/system-prompt.ts";
import { listReviews } from "../reviews/reviews.ts";
import { undoReview } from "../reviews/undo.ts";
import { toolsOf } from "../testing/tools.ts";
import { demoWorkspace, type DemoWorkspace } from "../testing/workspace.ts";
import { toModelParts } from "../turn/attachments.ts";
import type { Tools } from "./index.ts";

const SECRET = "a private key";
const CONCEPT = "assets/images/concepts/demo/a.png";

let workspace: DemoWorkspace;
let home: DemoWorkspace;
let set: ReturnType<typeof toolsOf>;
beforeEach(() => {
  if (!hasLinks) return undefined;
  [workspace, home] = [demoWorkspace("video"), demoWorkspace()];
  set = toolsOf(workspace);
  home.put("key", SECRET);
  fs.symlinkSync(home.root, workspace.file("assets/disk"));
  fs.symlinkSync(home.file("new"), workspace.file("dangling.md"));
  for (const link of ["notes.md", "logo.svg", CONCEPT, "videos/demo/brief.md"]) {
    workspace.put(link, "");
    fs.rmSync(workspace.file(link));
    fs.symlinkSync(home.file("key"), workspace.file(link));
    set.readFiles.set(link, "");
  }
  return () => [workspace, home].forEach((folder) => folder[Symbol.dispose]());
});

test.runIf(hasLinks).each<[keyof Tools, object]>([
  ["read_file", { path: "notes.md" }],
  ["read_file", { path: "assets/disk/key" }],
  ["search_files", { pattern: "key", path: "assets/disk" }],
  ["view_image", { path: "logo.svg" }],
  ["read_brief", {}],
  ["update_brief", { tone: "Dry" }],
  ["write_file", { path: "assets/disk/new", content: "" }],
  ["write_file", { path: "dangling.md", content: "" }],
  ["edit_file", { path: "notes.md", old_string: "key", new_string: "" }],
  ["move_file", { from: "assets/disk/key", to: "key.md" }],
  ["delete_file", { path: "assets/disk/key", reason: "" }],
])("%s follows no link out of the workspace: %j", async (name, input) => {
  await expect(set.call(name, input)).rejects.toThrow("Path leads outside the workspace through a link");
  expect([home.readText("key"), home.has("new")]).toEqual([SECRET, false]);
});

test.runIf(hasLinks)("linked text reaches the model in no other way", async () => {
  expect(() => briefBlock(workspace, "demo", "brief")).toThrow("through a link");
  expect((await set.call("search_files", { pattern: SECRET })).matches).toEqual([]);
  expect((await set.call("view_image", { path: CONCEPT })).error).toContain("couldn't be previewed");
  expect((await set.call("attach_concept_image", { path: CONCEPT })).error).toContain("not a concept");
  expect(await set.tools.render_still.toModelOutput!({ output: { path: CONCEPT } })).toMatchObject({
    type: "error-text",
  });
  const attached = { type: "data-attachment", data: { path: "logo.svg", name: "Logo", kind: "svg" } };
  expect(await toModelParts(workspace.root, attached)).toHaveLength(1);
});

test.runIf(hasLinks).each([SECRET, JSON.stringify({ description: SECRET })])(
  "a linked document is neither quoted nor described: %s",
  async (text) => {
    home.put("key", text);
    for (const path of ["videos/demo/video.json", "videos/demo/script.json", "videos/demo/storyboard.json"]) {
      fs.rmSync(workspace.file(path));
      fs.symlinkSync(home.file("key"), workspace.file(path));
    }
    const prompt = buildSystemPrompt({
      ...{ workspace, video: "demo", view: "video", studio: null, component: null, conversationId: "chat" },
      procedures: { inject: [], recommend: [] },
    });
    const answers = [await set.call("get_workflow"), await set.call("get_preview_diagnostics")];
    expect(prompt.live).toContain("- demo: ");
    expect(JSON.stringify([prompt, answers])).not.toContain("private");
  },
);

test.runIf(hasLinks).each([
  ["assets/v", "../videos/probe", "assets/v/script.json"],
  ["videos/probe/storyboard.json", "../../assets/board.json", "assets/board.json"],
  ["videos/demo/notes", "../probe", "videos/demo/notes/video.json"],
])("a link at %s to %s opens no locked stage", async (link, target, path) => {
  workspace.createVideo({ title: "Probe", description: "Locked" });
  workspace.put("assets/board.json", "{}");
  fs.rmSync(workspace.file(link), { force: true });
  fs.symlinkSync(target, workspace.file(link));
  await set.call("read_file", { path });
  const before = workspace.readText(path);
  const refusal = { error: expect.stringContaining('for "probe" is locked until') };
  expect(await set.call("write_file", { path, content: "" })).toEqual(refusal);
  expect(await set.call("move_file", { from: path, to: "mine.json" })).toEqual(refusal);
  expect(workspace.readText(path)).toBe(before);
});

test.runIf(hasLinks)("a brief linked within the workspace has one review, and a lock", async () => {
  const brief = workspace.file("videos/demo/brief.md");
  const linkTo = (target: string) => (fs.rmSync(brief), fs.symlinkSync(`../../${target}`, brief));
  workspace.put("notes/brief.md", "# Demo\n");
  linkTo("notes/brief.md");
  await set.call("update_brief", { tone: "Dry" });
  await set.call("read_file", { path: "notes/brief.md" });
  const edit = { path: "notes/brief.md", old_string: "# Demo", new_string: "# Changed" };
  await set.call("edit_file", edit);
  expect(undoReview(workspace)).toEqual(["notes/brief.md"]);
  expect(workspace.readText("notes/brief.md")).toBe("# Demo\n");

  await set.call("edit_file", edit);
  workspace.noteUserSave("videos/demo/brief.md");
  expect(await listReviews(workspace)).toEqual([]);

  workspace.createVideo({ title: "Probe", description: "Locked" });
  linkTo("videos/probe/script.json");
  expect((await set.call("update_brief", { tone: "Dry" })).error).toContain("is locked");
});

test.runIf(hasLinks)("a moved component changes no linked manifest outside", async () => {
  const clip = { component: "../../components/TitleCard.tsx", durationInFrames: 9, type: "component" };
  const manifest = JSON.parse(workspace.readText("videos/demo/video.json"));
  manifest.tracks = [{ id: "main", clips: [{ ...clip, id: "one", title: "One" }] }];
  home.put("key", JSON.stringify(manifest));
  fs.rmSync(workspace.file("videos/demo/video.json"));
  fs.symlinkSync(home.file("key"), workspace.file("videos/demo/video.json"));
  await set.call("move_file", { from: "components/TitleCard.tsx", to: "components/Card.tsx" });
  expect(home.readText("key")).toBe(JSON.stringify(manifest));
});

test.runIf(hasLinks)("linked pictures, and links within the workspace, keep working", async () => {
  home.put("monday/notes.md", "");
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
  await picture.toFile(home.file("monday/a.png"));
  for (const recursive of [false, true]) {
    expect((await set.call("list_files", { path: "assets/disk", recursive })).entries).toEqual([
      expect.objectContaining({ path: "assets/disk/monday/a.png" }),
    ]);
  }
  const output = await set.call("view_image", { path: "assets/disk/monday/a.png" });
  expect(await set.tools.view_image.toModelOutput!({ output })).toMatchObject({ type: "content" });
  const drawn = {
    inputs: [output.path],
    args: ["-vf", "drawtext=textfile=notes.md"],
    output: "assets/b.png",
  };
  expect((await set.call("run_ffmpeg", drawn)).error).toContain('The filter file "notes.md"');

  fs.symlinkSync("components/TitleCard.tsx", workspace.file("Card.tsx"));
  expect((await set.call("read_file", { path: "Card.tsx" })).content).toContain("export default");
  for (const call of [
    set.call("move_file", { from: "Card.tsx", to: "components/Card.tsx" }),
    set.call("delete_file", { path: "Card.tsx", reason: "" }),
  ]) {
    await expect(call).rejects.toThrow("Path is a link");
  }
});
