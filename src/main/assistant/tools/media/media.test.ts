import fs from "node:fs";
import { beforeEach, expect, test } from "vitest";
import { failure, type LocalService } from "../../../../../local-service/index.ts";
import { StageSite, video } from "../../../../../stage/testing/stage-site.ts";
import type { ScriptSection } from "../../../../shared/workspace/script.ts";
import type { MediaItem } from "../../../../shared/workspace/storyboard.ts";
import { runFfmpeg } from "../../../render/ffmpeg/index.ts";
import { startRendering } from "../../../render/index.ts";
import { signedIn } from "../../../service/testing/signed-in.ts";
import { metaPath, type Workspace } from "../../../workspace/index.ts";
import { listReviews } from "../../reviews/reviews.ts";
import { undoReview, undoSteps } from "../../reviews/undo.ts";
import { toolsOf } from "../../testing/tools.ts";
import { conceptDuration } from "./concepts.ts";

let service: LocalService;
let workspace: Workspace;
let set: ReturnType<typeof toolsOf>;
const call: typeof set.call = (...args) => set.call(...args);
beforeEach(async () => {
  ({ service, workspace } = await signedIn());
  set = toolsOf(workspace);
});

const unlock = () =>
  (["brief", "script", "storyboard"] as const).forEach((stage) => workspace.db.approve("demo", stage));
const putBoard = (...assets: MediaItem[]) =>
  workspace.saveStoryboard("demo", {
    scenes: [
      {
        id: "one",
        title: "One",
        sectionIds: [],
        keyPoint: "A",
        visual: "B",
        onScreenText: "",
        components: [],
        assets,
      },
    ],
  });

test.each([
  ["generate_storyboard_frames", 'Storyboard for "demo" is locked until the Script is approved.'],
  ["transcribe_recording", 'Script for "demo" is locked until the Brief is approved.'],
  ["generate_narration", "Narration is made from the Media stage on, once the storyboard is approved."],
  [
    "generate_media",
    "Media is locked until the storyboard is approved. Call request_approval for the storyboard first.",
  ],
] as const)("%s waits for its stage", async (name, refusal) => {
  expect((await call(name, { path: "a.wav" })).error).toContain(refusal);
  expect(await call(name, { path: "a.wav", video: "none" })).toEqual({ error: "No video named none." });
});

test("frames can be undone although reviews were listed while they were drawn", async () => {
  unlock();
  putBoard();
  expect(await call("generate_storyboard_frames", { scenes: ["x"] })).toMatchObject({
    ok: false,
    failed: [{ id: "x" }],
  });
  expect(workspace.db.listReviews()).toEqual([]);

  service.script("POST /api/v1/gateway/*", async () => void (await listReviews(workspace)));
  expect(await call("generate_storyboard_frames")).toMatchObject({ ok: true, generated: [{ id: "one" }] });
  expect(undoReview(workspace)).toEqual(set.changed);
  expect(workspace.getStoryboard("demo").scenes[0]!.image).toBeUndefined();
});

test("narration skips what has no voice, and goes on after a failure", async () => {
  unlock();
  const script = workspace.getScript("demo");
  const section = (id: string, speakerId = "narrator", text = "Hi.") => ({ id, speakerId, text });
  workspace.saveScript("demo", {
    ...script,
    speakers: [...script.speakers, { id: "me", name: "Ada", kind: "manual" }],
    sections: [
      section("a"),
      section("b"),
      section("c", "me"),
      section("d", "nobody"),
      section("e", "me", " "),
    ],
  });
  service.script("POST /api/v1/elevenlabs/v1/text-to-speech/*", failure(500), failure(500));
  expect(await call("generate_narration", { section_ids: ["a"] })).toMatchObject({
    failed: [{ id: "a" }],
    message: "No section was narrated: `failed` and `skipped` say why.",
  });
  expect(await call("generate_narration")).toMatchObject({
    ok: false,
    failed: [{ id: "a" }],
    generated: ["b"],
    skipped: [{ reason: "Ada records it" }, { reason: "no voice chosen" }, { reason: "no words" }],
  });

  // A voice has still to say words that have changed. The film plays what it said before until it is fitted.
  await using stage = await StageSite.open();
  startRendering({ hiddenPages: { open: (options) => stage.page(options) } } as Parameters<
    typeof startRendering
  >[0]);
  const voice = `import { Audio } from "ostrel/media"; export default () => <Audio src="assets/audio/demo-b.mp3" />;`;
  workspace.writeText("videos/demo/Voice.tsx", voice);
  const film = video([[{ component: "Voice.tsx", frames: 60 }]]);
  workspace.writeText("videos/demo/video.json", JSON.stringify({ ...film, slug: "demo" }));
  const narrated = workspace.getScript("demo");
  const [, b] = narrated.sections;
  workspace.saveScript("demo", { ...narrated, sections: [{ ...b!, text: "Hello." }] });
  const { generated, message } = await call("generate_narration");
  expect(generated).toEqual(["b"]);
  expect(message).toContain("Section b (“Hello.”): assets/audio/demo-b-2.mp3, ");
  expect(message).toContain("which are no section's any more:\n- assets/audio/demo-b.mp3 (“Hi.”)");
  const { problems } = await call("get_preview_diagnostics");
  expect(problems).toMatchObject([{ kind: "manifest", message: expect.stringContaining("(“Hi.”)") }]);

  const transcribed = await call("transcribe_recording", { path: "assets/audio/demo-b.mp3" });
  expect(transcribed).toMatchObject({ ok: true, sections: 1, durationSeconds: expect.any(Number) });
  // The narration was the assistant's, but the words weren't.
  const [replaced] = workspace.db.undoneFiles(undoSteps(workspace).at(-1)!.id);
  expect(JSON.parse(replaced!.baseline).sections).toMatchObject([{ text: "Hello." }]);
  expect((await call("generate_narration")).message).toBe("Nothing needed narrating.");
});

test("a transcription keeps what the user saves while it runs", async () => {
  unlock();
  const path = "assets/tone.wav";
  await runFfmpeg({ args: ["-f", "lavfi", "-i", "sine=d=1", path], cwd: workspace.root });
  function transcribeWhileSaving(section: ScriptSection) {
    service.script("POST /api/v1/elevenlabs/v1/speech-to-text", () => {
      workspace.saveScript("demo", { ...workspace.getScript("demo"), sections: [section] });
      workspace.noteUserSave("videos/demo/script.json");
      return Response.json({ words: [{ text: "Hello.", type: "word", start: 0, end: 1 }] });
    });
    return call("transcribe_recording", { path });
  }

  const typed = { id: "s1", speakerId: "narrator", text: "Typed" };
  expect(await transcribeWhileSaving(typed)).toMatchObject({ ok: true });
  undoReview(workspace);
  expect(workspace.getScript("demo").sections).toEqual([typed]);

  const recorded = { ...typed, take: { id: "t", scriptText: "", recordedAt: "" } };
  expect((await transcribeWhileSaving(recorded)).error).toContain("(s1 was removed)");
  expect(workspace.getScript("demo").sections).toEqual([recorded]);
});

test("video models are checked before anything is generated, and a clip reports how it was made", async () => {
  unlock();
  putBoard({
    id: "clip",
    kind: "generated-video",
    title: "Clip",
    detail: "Waves",
    video: { model: "old", duration: 1 },
  });
  const generate = (input: object) => call("generate_media", { asset_ids: ["clip"], ...input });
  expect((await generate({ model: "best" })).error).toMatch(/^No video model "best". Use one of: .*wan-3.0/);
  expect((await generate({ model: "wan-3.0", resolution: "9K" })).error).toMatch(/ offers .*1080p\.$/);
  expect((await generate({})).error).toContain("Unknown video model on clip.");
  expect(service.requests).toEqual([]);
  expect(await generate({ model: "wan-3.0", resolution: "480p" })).toMatchObject({
    ok: true,
    videoClips: [{ id: "clip", model: "wan-3.0", resolution: "480p" }],
  });
});

test("a concept is shown to the model, and attached only when asked", async () => {
  const concept = await call("generate_concept_image", {
    title: "Dawn",
    label: " Warm ",
    concept: "A sunrise",
  });
  expect(concept).toMatchObject({ label: "Warm", aspect: "16:9", duration: "1 minute", attached: false });
  expect(await set.tools.generate_concept_image.toModelOutput!({ output: concept })).toMatchObject({
    type: "content",
  });
  expect(workspace.listReferences("demo")).toEqual([]);
  const { attached } = await call("attach_concept_image", { path: concept.path });
  expect(workspace.listReferences("demo")).toMatchObject([{ path: attached }]);
  expect([45, 90, 120, 0].map(conceptDuration)).toEqual([
    "45 seconds",
    "1 minute 30 seconds",
    "2 minutes",
    null,
  ]);
});

test("the background of footage goes with it when it is trimmed, graded and moved", async () => {
  const [path, board] = ["assets/talk.mp4", "videos/demo/storyboard.json"];
  await runFfmpeg({ args: ["-f", "lavfi", "-i", "color=s=32x32:r=5:d=1", path], cwd: workspace.root });
  workspace.writeText(board, JSON.stringify({ scenes: [], backgrounds: { [path]: { mode: "blur" } } }));
  const trimmed = await call("edit_media", { edit: { operation: "trim", input: `./${path}`, end: 0.6 } });
  const grade = { inputs: [path], args: ["-vf", "eq=contrast=1.1"], output: "assets/graded.mp4" };
  await call("run_ffmpeg", grade);
  await call("move_file", { from: path, to: "assets/me.mp4" });
  expect(JSON.parse(workspace.readText(board)).backgrounds).toEqual({
    [trimmed.path]: { mode: "blur" },
    [grade.output]: { mode: "blur" },
    "assets/me.mp4": { mode: "blur" },
  });
});

test("media is probed, edited and analysed, and a pruned picture is left out", async () => {
  const path = "assets/tone.wav";
  await runFfmpeg({ args: ["-f", "lavfi", "-i", "sine=d=1", path], cwd: workspace.root });
  expect(await call("probe_media", { path: `/${path}` })).toMatchObject({
    path,
    duration: 1,
    hasAudio: true,
  });
  expect(await call("probe_media", { path: "../a" })).toEqual({
    error: "Path is outside the workspace: ../a",
  });

  const trimmed = await call("edit_media", { edit: { operation: "trim", input: path, end: 0.5 } });
  const raw = { inputs: [path], args: ["-af", "volume=0.5"], output: "assets/quiet.wav" };
  expect([trimmed.info.duration, (await call("run_ffmpeg", raw)).ok]).toEqual([0.5, true]);
  expect(await call("run_ffmpeg", raw)).toEqual({ error: expect.stringContaining("exists") });
  expect([set.changed, workspace.db.listReviews()]).toEqual([[trimmed.path, raw.output], []]);

  const output = await call("analyze_media", { path, checks: ["waveform"] });
  const shown = async () =>
    ((await set.tools.analyze_media.toModelOutput!({ output })) as any).value.slice(1);
  expect(await shown()).toMatchObject([
    { text: `Waveform of ${path}, left to right over 1s.` },
    { type: "image-data" },
  ]);
  fs.rmSync(metaPath(workspace.root, "cache"), { recursive: true });
  expect(await shown()).toEqual([]);
});
