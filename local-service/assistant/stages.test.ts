import { expect, test } from "vitest";
import type { VideoManifest } from "../../src/shared/schema/manifest.ts";
import type { Script } from "../../src/shared/workspace/script.ts";
import { STAGE_ROUTINES } from "./stages.ts";

/** Has the stand-in build a video at 10 frames a second, with a scene for each section or for those with these ids. */
function build(script: Partial<Script>, sceneFor = script.sections!.map(({ id }) => id)): VideoManifest {
  const scenes = sceneFor.map((id) => ({ id: `scene-${id}`, title: id, sectionIds: [id] }));
  const files: Record<string, string> = {
    "videos/demo/script.json": JSON.stringify(script),
    "videos/demo/storyboard.json": JSON.stringify({ scenes }),
    "videos/demo/video.json": JSON.stringify({ fps: 10 }),
  };
  const routine = STAGE_ROUTINES.video!({ video: "demo", words: "", state: "" });
  for (let step = routine.next(); !step.done;) {
    const { path, content } = step.value.input as Record<string, string>;
    if (content) files[path!] = content;
    step = routine.next({ generated: [], skipped: [], content: `1\t${files[path!]}` });
  }
  return JSON.parse(files["videos/demo/video.json"]!);
}

test("the stand-in lays the user's own voice and picture, without what was cut out of them", () => {
  const path = "me.mp4";
  const section = (id: string, rest: object) => ({ id, speakerId: "me", text: "Hello.", ...rest });
  const { tracks } = build({
    recording: { path, kind: "video", removed: [{ start: 4.5, end: 6 }] } as Script["recording"],
    sections: [
      section("a", { recording: { path, start: 1, end: 2 } }),
      section("b", { recording: { path, start: 3, end: 4 } }),
      section("c", { recording: { path, start: 7, end: 8 } }),
      section("d", { audio: "voice.mp3", durationSeconds: 1 }),
      section("e", { audio: "take.wav", durationSeconds: 2, take: { id: "t", video: "cam.webm" } }),
    ],
  });
  const clipsOf = (id: string) =>
    tracks
      .find((track) => track.id === id)!
      .clips.map(({ gapBeforeFrames, durationInFrames, props }) => [
        gapBeforeFrames,
        durationInFrames,
        props!.src,
        props!.startFrame,
      ]);
  const recorded = [
    [0, 30, path, 10],
    [0, 10, path, 70],
  ];
  expect(clipsOf("narration")).toEqual([...recorded, [0, 14, "voice.mp3", 0], [0, 20, "take.wav", 0]]);
  expect(clipsOf("presenter")).toEqual([...recorded, [14, 20, "cam.webm", 0]]);
});

test("the stand-in shows every section, also when the storyboard is behind the script", () => {
  const sections = ["new", "a", "newer"].map((id) => ({ id, speakerId: "me", text: id, durationSeconds: 1 }));
  const scenes = build({ sections }, ["gone", "a"]).tracks.find(({ id }) => id === "main")!.clips;
  expect(scenes.map(({ id }) => id)).toEqual(["section-new", "scene-a", "section-newer"]);
});
