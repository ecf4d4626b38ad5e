/** What the assistant has done to files, undone again: the workspace is as it was. */
import fs from "node:fs";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { keepReview, listReviews } from "../reviews/reviews.ts";
import { undoReview } from "../reviews/undo.ts";
import { toolsOf } from "../testing/tools.ts";
import { demoWorkspace, LATIN_1, type DemoWorkspace } from "../testing/workspace.ts";
import type { Tools } from "./index.ts";

let workspace: DemoWorkspace;
let set: ReturnType<typeof toolsOf>;
beforeEach(() => {
  workspace = demoWorkspace("video");
  set = toolsOf(workspace);
  for (const [path, content] of Object.entries({ "a.md": "a", "b.md": "b" })) workspace.put(path, content);
  for (const path of ["p.png", "q.png"]) workspace.put(path, Buffer.concat([LATIN_1, Buffer.from(path)]));
});
afterEach(() => workspace[Symbol.dispose]());

/** Every file's bytes, and every folder. */
const state = () =>
  Object.fromEntries(
    fs
      .readdirSync(workspace.root, { recursive: true, withFileTypes: true })
      .map((item) => [`${item.parentPath}/${item.name}`, item] as const)
      .filter(([path]) => !/[/\\]\.ostrel/.test(path))
      .sort(([one], [other]) => one.localeCompare(other))
      .map(([path, item]) => [path, item.isFile() ? fs.readFileSync(path, "latin1") : null]),
  );

const write = (path: string): Step => ["write_file", { path, content: `new ${path}` }];
const edit = (path: string): Step => ["edit_file", { path, old_string: "a", new_string: "edited" }];
const move = (from: string, to: string): Step => ["move_file", { from, to }];
const remove = (path: string): Step => ["delete_file", { path, reason: "" }];
type Step = [keyof Tools, { path?: string; from?: string; [field: string]: unknown }];

async function run([name, input]: Step) {
  const path = input.path ?? input.from!;
  if (workspace.has(path)) await set.call("read_file", { path });
  return set.call(name, input);
}

test.each<[string, ...Step[]]>([
  ["a new file that moves", write("n.txt"), move("n.txt", ".vscode/tasks.json")],
  ["a renamed text", move("a.md", "notes/2026/c.md")],
  ["a renamed picture", move("p.png", "brand/logo.png")],
  ["a moved component", write("components/New.tsx"), move("components/New.tsx", "components/ui/New.tsx")],
  ["move, then edit", move("a.md", "c.md"), edit("c.md")],
  ["move, then delete", move("a.md", "c.md"), remove("c.md")],
  ["edit, move and move back", edit("a.md"), move("a.md", "c.md"), move("c.md", "a.md")],
  ["onto a deleted text", remove("a.md"), move("p.png", "a.md")],
  ["a folder of a text's old name", move("a.md", "t"), move("t", "a.md/a.md"), write("a.md/b/c.md")],
  ["pictures that change places", move("p.png", "t"), move("q.png", "p.png"), move("t", "q.png")],
])("%s", async (_, ...steps) => {
  const before = state();
  for (const step of steps) expect((await run(step)).error).toBeUndefined();
  const changed = state();
  expect(changed).not.toEqual(before);
  expect((await listReviews(workspace)).length).toBeGreaterThan(0);
  undoReview(workspace);
  expect(state()).toEqual(before);
  expect(await listReviews(workspace)).toEqual([]);
});

describe("what the timeline names is there", () => {
  const TIMELINE = "videos/demo/video.json";
  const [MINE, RENAMED, EMPTY] = ["components/Mine.tsx", "components/Headline.tsx", "components/Empty.tsx"];
  const undo = (path?: string) => () => void undoReview(workspace, path);
  const keep = (path: string) => () => keepReview(workspace, path);
  const save = () => workspace.noteUserSave(TIMELINE);

  test.each<[string, (() => void)[], { components: string[]; waiting: string[] }]>([
    ["undo the new name", [undo(RENAMED)], { components: [RENAMED, MINE], waiting: [TIMELINE, RENAMED] }],
    ["undo it, then all", [undo(RENAMED), undo()], { components: [MINE], waiting: [] }],
    ["undo the timeline", [undo(TIMELINE)], { components: [MINE], waiting: [] }],
    ["keep the name, undo all", [keep(RENAMED), undo()], { components: [RENAMED], waiting: [] }],
    ["save the timeline, undo all", [save, undo()], { components: [RENAMED], waiting: [] }],
  ])("%s", async (_, actions, expected) => {
    workspace.put(MINE, "mine");
    const clip = { type: "component", id: "a", title: "A", component: `../../${MINE}`, durationInFrames: 9 };
    const manifest = { ...workspace.loadManifest("demo").manifest, tracks: [{ id: "t", clips: [clip] }] };
    workspace.put(TIMELINE, JSON.stringify(manifest));
    expect(await run(move(MINE, RENAMED))).toMatchObject({ updatedManifests: [TIMELINE] });
    expect(await listReviews(workspace)).toMatchObject([
      { path: RENAMED, movedFrom: MINE, added: 0, removed: 0 },
      { path: TIMELINE },
    ]);
    for (const act of actions) act();
    const components = workspace.listComponents().map(({ path }) => path);
    expect(components.filter((path) => [MINE, RENAMED].includes(path)).sort()).toEqual(expected.components);
    const [used] = workspace.getVideo("demo").tracks[0]!.clips;
    expect(expected.components).toContain(used!.component);
    expect((await listReviews(workspace)).map(({ path }) => path).sort()).toEqual(expected.waiting.sort());
  });

  test("a new component and a moved picture stay while the user's own timeline shows them", async () => {
    const planned = "components/Planned.tsx";
    for (const step of [write(EMPTY), move("p.png", "logo.png"), write(planned)]) await run(step);
    workspace.put("videos/demo/storyboard.json", JSON.stringify([planned]));
    workspace.put(TIMELINE, `["../../${EMPTY}", "logo.png"]`);
    undoReview(workspace);
    expect([EMPTY, "logo.png", planned].map(workspace.has)).toEqual([true, true, false]);
    expect(undo(EMPTY)).toThrow(`${EMPTY} is still used by ${TIMELINE}.`);
  });

  test("a moved picture can be taken back to where the user's own timeline has it", async () => {
    workspace.put(TIMELINE, '["p.png"]');
    await run(move("p.png", "brand/p.png"));
    save();
    undoReview(workspace);
    expect(workspace.has("p.png")).toBe(true);
  });
});

test("of two files that had the same name, one after the other, both are there", async () => {
  await run(move("a.md", "c.md"));
  workspace.put("a.md", "second");
  await run(move("a.md", "d.md"));
  undoReview(workspace);
  expect(["a.md", "d.md"].map((path) => workspace.readText(path))).toEqual(["a", "second"]);
});

test("a name that the disk refuses holds up no other review", async () => {
  const long = `new/${"x".repeat(300)}`;
  for (const step of [write(long), move("a.md", long)]) await expect(run(step)).rejects.toThrow();
  await run(write("n.md"));
  expect((await listReviews(workspace)).map(({ path }) => path)).toEqual(["n.md"]);
  expect(undoReview(workspace)).toContain("n.md");
});

test("any history", async () => {
  let seed = 7;
  const random = <Item>(items: readonly Item[]): Item =>
    items[(seed = (seed * 48271) % 2147483647) % items.length]!;
  const paths = ["a.md", "b.md", "p.png", "q.png", "c/d", "c/e"];
  // A folder that the assistant itself has emptied stays.
  const files = () => Object.entries(state()).filter(([, content]) => content !== null);
  const before = files();
  for (let round = 0; round < 60; round += 1) {
    const steps: Step[] = [];
    for (let count = 0; count < 10; count += 1) {
      const path = random(paths);
      const isText = workspace.has(path) && !fs.readFileSync(workspace.file(path)).includes(LATIN_1);
      const step = random(
        [write(path), edit(path), isText ? remove(path) : write(path)].concat(
          [1, 2, 3].map(() => move(path, random(paths))),
        ),
      );
      if (!(await run(step)).error) steps.push(step);
      if (random([true, false, false])) await listReviews(workspace);
    }
    undoReview(workspace);
    expect(files(), JSON.stringify(steps)).toEqual(before);
  }
});
