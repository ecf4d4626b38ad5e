import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import { parseVideoManifest } from "../../../shared/schema/index.ts";
import type { Clip, VideoManifest } from "../../../shared/schema/index.ts";
import { saveStudioChangesToManifestFile } from "./studio-save.ts";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "studio-save-"));
const manifestPath = path.join(folder, "video.json");
afterAll(() => fs.rmSync(folder, { recursive: true }));

const clip = (id: string, more: object = {}) => ({
  theirs: `${id}'s own key`,
  id,
  title: id,
  type: "component",
  component: `${id}.tsx`,
  durationInFrames: 30,
  ...more,
});
const stored = {
  $schema: "kept",
  schemaVersion: 4,
  slug: "demo",
  title: "Demo",
  fps: 30,
  formats: [{ id: "1x1", aspectRatio: "1:1", width: 1080, height: 1080 }],
  uiState: { dockHeight: 1 },
  tracks: [
    {
      id: "one",
      title: "One",
      mute: true,
      clips: [clip("a", { props: { n: 1 }, gapBeforeFrames: 9 }), clip("b")],
    },
    {
      id: "two",
      clips: [
        clip("s", {
          type: "scene",
          component: undefined,
          tracks: [{ id: "in", mute: true, clips: [clip("__proto__", { props: { n: 2 } })] }],
        }),
      ],
    },
  ],
};

const read = () => JSON.parse(fs.readFileSync(manifestPath, "utf8"));
const save = (timeline?: VideoManifest, overrides?: object) =>
  saveStudioChangesToManifestFile({
    manifestPath,
    timeline,
    overrides: overrides as Record<string, Record<string, unknown>>,
  });
const props = (id: string, value: unknown) => Object.fromEntries([[id, value]]);

let timeline: VideoManifest;
beforeEach(() => {
  fs.writeFileSync(manifestPath, JSON.stringify(stored));
  timeline = parseVideoManifest(read());
});

it("gives clips at any depth their new props and leaves everything else", () => {
  expect(save(undefined, props("__proto__", { n: 3 }))).toEqual({ ok: true });
  const expected = JSON.parse(JSON.stringify(stored));
  expected.tracks[1].clips[0].tracks[0].clips[0].props = { n: 3 };
  expect(fs.readFileSync(manifestPath, "utf8")).toBe(`${JSON.stringify(expected, null, 2)}\n`);
});

it("keeps a clip's own keys, their order and its props wherever the clip is moved", () => {
  const [one, two] = timeline.tracks as [VideoManifest["tracks"][0], VideoManifest["tracks"][0]];
  const scene = two.clips[0] as Extract<Clip, { type: "scene" }>;
  const [a] = one.clips.splice(0, 1) as [Clip];
  const [inner] = scene.tracks[0]!.clips.splice(0, 1, { ...a, gapBeforeFrames: 0, props: { n: "not sent" } });
  one.clips.push(inner!, { ...inner!, id: "new", title: "New", gapBeforeFrames: 4 });
  one.title = undefined;
  Object.assign(timeline, { title: "Renamed", fps: 60 });

  expect(save(timeline, props("b", { n: 5 }))).toEqual({ ok: true });
  const { tracks, ...settings } = read();
  const { tracks: _, ...before } = stored;
  expect(settings).toEqual({ ...before, title: "Renamed" });
  expect(tracks[0]).toEqual({
    id: "one",
    mute: true,
    clips: [
      clip("b", { props: { n: 5 } }),
      clip("__proto__", { props: { n: 2 } }),
      {
        id: "new",
        title: "New",
        type: "component",
        component: "__proto__.tsx",
        durationInFrames: 30,
        gapBeforeFrames: 4,
        props: { n: 2 },
      },
    ],
  });
  expect(tracks[1].clips[0].tracks).toEqual([
    { id: "in", mute: true, clips: [clip("a", { props: { n: 1 } })] },
  ]);
  expect(Object.keys(tracks[0].clips[1])).toEqual(Object.keys(clip("x", { props: 1 })));
});

it("saves the tracks of a video that has no clips yet", () => {
  const tracks = [{ id: "main", clips: [] }];
  fs.writeFileSync(manifestPath, JSON.stringify({ ...stored, tracks }));
  expect(save({ ...timeline, tracks: [...tracks, { id: "track", clips: [] }] })).toEqual({ ok: true });
  expect(read().tracks).toEqual([...tracks, { id: "track", clips: [] }]);
});

it("turns a scene into a component and the list of older files into clips", () => {
  const { tracks, ...settings } = stored;
  const older = tracks.map(({ clips, ...track }) => ({ ...track, scenes: clips }));
  fs.writeFileSync(manifestPath, JSON.stringify({ ...settings, tracks: older }));
  const component = {
    id: "s",
    title: "s",
    type: "component",
    component: "s.tsx",
    durationInFrames: 5,
  } as const;
  timeline.tracks[1]!.clips = [component];
  expect(save(timeline)).toEqual({ ok: true });
  expect(read().tracks).toEqual([tracks[0], { id: "two", clips: [{ ...component, theirs: "s's own key" }] }]);
});

const circle: Record<string, unknown> = {};
circle.self = circle;
const refused: [string, () => unknown, unknown[]][] = [
  ["nothing to save", () => save(undefined, {}), ["No changes to save"]],
  [
    "every unknown id",
    () => save(undefined, { x: {}, y: {} }),
    ['Unknown scene id "x"', 'Unknown scene id "y"'],
  ],
  ["props of a clip that was removed", () => save(timeline, { gone: {} }), ['Unknown scene id "gone"']],
  ["props that are a list", () => save(undefined, { a: [] }), ['Props for scene "a" must be a JSON object']],
  [
    "props in a circle",
    () => save(undefined, { a: circle }),
    ['Props for scene "a" are not JSON-serialisable'],
  ],
  [
    "a timeline without clips",
    () => save({ ...timeline, tracks: [{ id: "one", clips: [] }] }),
    ["At least one track must contain a clip"],
  ],
  [
    "a timeline with a clip twice",
    () => save({ ...timeline, tracks: [...timeline.tracks, { ...timeline.tracks[0]!, id: "three" }] }),
    [expect.stringContaining('"a" is duplicated'), expect.stringContaining('"b" is duplicated')],
  ],
  [
    "a file that would be no manifest afterwards",
    () => {
      fs.writeFileSync(manifestPath, JSON.stringify({ ...stored, formats: [] }));
      return save(timeline);
    },
    [expect.stringMatching(/^formats: /)],
  ],
  [
    "a file that can't be read",
    () => {
      fs.writeFileSync(manifestPath, "{");
      return save(timeline);
    },
    [expect.stringMatching(/^Could not read video.json: /)],
  ],
];
it.each(refused)("refuses %s and writes nothing", (_, attempt, errors) => {
  expect(attempt()).toEqual({ ok: false, errors });
  expect(fs.readFileSync(manifestPath, "utf8")).not.toContain("\n");
});

type File = { title: string; uiState: object; tracks: { clips: Record<string, unknown>[] }[] };
const changedMeanwhile: [string, (file: File) => unknown, string][] = [
  ["nothing", () => {}, "props, move, delete"],
  ["the view", (file) => (file.uiState = {}), "props, move, delete"],
  ["the props of a", (file) => (file.tracks[0]!.clips[0]!.props = {}), "move, delete"],
  ["the props of b", (file) => (file.tracks[0]!.clips[1]!.props = { n: 7 }), "props, move"],
  ["a component", (file) => (file.tracks[0]!.clips[1]!.component = "other.tsx"), "props"],
  ["a length", (file) => (file.tracks[0]!.clips[1]!.durationInFrames = 31), "props"],
  ["the title", (file) => (file.title = "Other"), "props"],
  ["which clips there are", (file) => file.tracks[0]!.clips.shift(), ""],
];
it.each(changedMeanwhile)("replaces nothing that others have changed: %s", (_, change, saved) => {
  const base = structuredClone(timeline);
  const moved = structuredClone(timeline);
  moved.tracks[0]!.clips[0]!.gapBeforeFrames = 5;
  const without = structuredClone(timeline);
  without.tracks[0]!.clips.pop();
  const edits = {
    props: { overrides: { a: { n: 3 } } },
    move: { timeline: moved },
    delete: { timeline: without },
  };

  const file = structuredClone(stored) as unknown as File;
  change(file);
  const text = JSON.stringify(file);
  const done = Object.entries(edits).filter(([, changes]) => {
    fs.writeFileSync(manifestPath, text);
    const result = saveStudioChangesToManifestFile({ manifestPath, base, ...changes });
    if (result.ok) return true;
    expect(result.manifest).toEqual(parseVideoManifest(file));
    expect(fs.readFileSync(manifestPath, "utf8")).toBe(text);
  });
  expect(done.map(([name]) => name).join(", ")).toBe(saved);
});

it("keeps a video that can be shown from becoming one that can't", () => {
  const scene = timeline.tracks[1]!.clips[0]!;
  scene.durationInFrames = 31;
  expect(save(timeline)).toEqual({
    ok: false,
    errors: [expect.stringContaining("exceeds intrinsic length 30")],
  });
  expect(read()).toEqual(JSON.parse(JSON.stringify(stored)));
});
