import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Script } from "../../shared/workspace/script.ts";
import { stageForPath, type StageId } from "../../shared/workspace/workflow.ts";
import { approveStage, workflowStatus } from "./workflow.ts";
import { Workspace } from "./workspace.ts";

let workspace: Workspace;

beforeEach(() => {
  workspace = Workspace.open(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-workflow-")));
  workspace.createVideo({ title: "Demo", description: "Shows it" });
});
afterEach(() => {
  workspace.close();
  fs.rmSync(workspace.root, { recursive: true });
});

const stage = (id: StageId) => workflowStatus(workspace, "demo").stages.find((status) => status.id === id)!;
const failing = (id: StageId) =>
  stage(id)
    .checks.filter((check) => !check.ok)
    .map((check) => (check.required ? check.label : `(${check.label})`));
const say = (words: number, speakerId = "narrator"): Script["sections"][number] => ({
  id: `${speakerId}-${words}`,
  speakerId,
  text: "word ".repeat(words),
});
const saveScript = (...sections: Script["sections"]) =>
  workspace.saveScript("demo", { ...workspace.getScript("demo"), sections });

test("a new video waits for the objective of its brief", () => {
  const status = workflowStatus(workspace, "demo");
  expect(status.current).toBe("brief");
  expect(status.stages.map(({ unlocked, ready }) => [unlocked, ready])).toEqual([
    [true, false],
    [false, false],
    [false, false],
    [false, true],
    [false, false],
  ]);
  expect(failing("brief")).toEqual([
    "Objective",
    "(Audience and tone)",
    "(Key messages)",
    "(Style guidelines)",
    "(Reference images or materials)",
  ]);
});

test("stages are approved in their order, each when it is ready", () => {
  expect(() => approveStage(workspace, "demo", "script")).toThrow("Approve the earlier stages first.");
  expect(() => approveStage(workspace, "demo", "brief")).toThrow("Not ready to approve: Objective.");
  expect(() => approveStage(workspace, "demo", "sound")).toThrow("Unknown stage: sound");
  const brief = workspace.getBrief("demo");
  workspace.saveBrief("demo", {
    ...brief,
    body: brief.body.replace("After watching", "Once they have watched"),
  });
  expect(approveStage(workspace, "demo", "brief").current).toBe("script");
  for (const id of ["script", "storyboard", "media", "video"] as const) workspace.db.approve("demo", id);
  expect(workflowStatus(workspace, "demo").current).toBe("video");
});

test("the narration may miss the target length of 60 s by a quarter", () => {
  expect(failing("script")).toEqual([
    "At least one section with narration",
    "No empty sections",
    "(Runtime close to target (~0s of 60s))",
  ]);
  saveScript(say(188));
  expect(failing("script")).toEqual(["(Runtime close to target (~75s of 60s))"]);
  saveScript(say(187));
  expect(failing("script")).toEqual([]);
  // What is narrated lasts as long as its sound, however many words it has.
  saveScript({ ...say(187), durationSeconds: 40 });
  expect(failing("script")).toEqual(["(Runtime close to target (~40s of 60s))"]);
});

test("a person's sections count as recorded once their audio is there", () => {
  const sections = [
    { ...say(75, "me"), audio: "assets/audio/a.mp3", take: { id: "t" } },
    { ...say(74, "me"), audio: "../outside.mp3" },
  ] as Script["sections"];
  workspace.saveScript("demo", {
    title: "Demo",
    speakers: [{ id: "me", name: "Me", kind: "manual" }],
    sections,
  });
  workspace.writeText("assets/audio/a.mp3", "sound");
  expect(failing("script")).toEqual([
    "Record audio or choose a voice for manual sections (1/2 recorded)",
    "Finish your recorded narration (clean-up and levelling)",
  ]);
  expect(failing("media")).toEqual(["(Narration ready (1/2 sections))"]);
});

test("a file that can't be read holds up the stages that need it", () => {
  fs.writeFileSync(path.join(workspace.root, "videos/demo/storyboard.json"), "{");
  expect(failing("storyboard")[0]).toMatch(/^Could not read files: .*JSON/);
  expect(failing("script")).not.toContainEqual(expect.stringContaining("Could not read"));
});

test("documents that lack what a model has left out are checked all the same", () => {
  workspace.writeText("videos/demo/script.json", '{ "sections": [{ "id": "a" }] }');
  workspace.writeText("videos/demo/storyboard.json", '{ "scenes": [{ "id": "a", "keyPoint": 5 }] }');
  expect(failing("script").slice(0, 3)).toEqual([
    "At least one section with narration",
    "No empty sections",
    "Every section has a speaker",
  ]);
  expect(failing("storyboard").slice(0, 2)).toEqual([
    "Every script section is in a scene",
    "Every scene has a key point and visual",
  ]);
});

test.each([
  ["videos/demo/brief.md", { stage: "brief", slug: "demo" }],
  ["videos/demo/video.json", { stage: "video", slug: "demo" }],
  ["videos/demo/narration/script.json", null],
  ["videos/demo/constructor", null],
  ["components/a/B.tsx", { stage: "video", slug: null }],
  ["assets/script.json", null],
])("%j belongs to %j", (file, owner) => {
  expect(stageForPath(file)).toEqual(owner);
});
