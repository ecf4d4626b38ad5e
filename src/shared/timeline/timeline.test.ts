import { expect, test } from "vitest";
import type { Clip, SceneClip, Track, VideoManifest } from "../schema/manifest.ts";
import { validateSceneDurations } from "../schema/browser.ts";
import {
  addTrack,
  applyScenePropOverrides,
  deleteScene,
  deleteTrack,
  diffScenePropOverrides,
  duplicateScene,
  editLevel,
  editTrack,
  focusAfterLeave,
  focusAfterOpen,
  moveScene,
  nearestValidStart,
  retimeTracks,
  snapStartFrame,
  studioManifestEqual,
  timelineZoomMemoryKey,
  TrackEditError,
  trackPlacements,
  tracksAtFocus,
  trimSceneEnd,
  trimSceneStart,
  updateScene,
} from "./index.ts";

/** A track written as "intro@0+30 title@40+10": each clip with its start and length in frames. */
function track(id: string, layout: string): Track {
  let end = 0;
  const clips = layout.split(" ").flatMap((entry): Clip[] => {
    const [, name, from, length] = /^(.+)@(\d+)\+(\d+)$/.exec(entry) ?? [];
    if (!name) return [];
    const gapBeforeFrames = Number(from) - end;
    end = Number(from) + Number(length);
    const component = `${name}.tsx`;
    return [
      {
        id: name,
        title: name,
        type: "component",
        component,
        durationInFrames: Number(length),
        gapBeforeFrames,
      },
    ];
  });
  return { id, clips };
}

const layoutOf = ({ tracks }: Pick<VideoManifest, "tracks">) =>
  Object.fromEntries(
    tracks.map((one) => [
      one.id,
      trackPlacements({ track: one })
        .map(({ sceneId, from, durationInFrames }) => `${sceneId}@${from}+${durationInFrames}`)
        .join(" "),
    ]),
  );

/** Frozen, so that an operation that changes what it was given fails. */
const video = (...tracks: Track[]): VideoManifest =>
  freeze({ schemaVersion: 4, slug: "v", title: "V", fps: 30, formats: [], assetsRoot: ".", tracks });

function freeze<T>(value: T): T {
  if (typeof value === "object" && value !== null) Object.values(Object.freeze(value)).forEach(freeze);
  return value;
}

const scene = (id: string, durationInFrames: number, ...tracks: Track[]): SceneClip => {
  return { id, title: id, type: "scene", durationInFrames, gapBeforeFrames: 0, tracks };
};

test.each([
  ["of equally near targets the first wins", 10, undefined, true, 4],
  ["the playhead comes before clips", 10, 9, true, 9],
  ["7 frames are too far", 23, undefined, true, 23],
  ["6 frames are near enough", 22, undefined, true, 16],
  ["without snapping it is only rounded", -3.4, 0, false, 0],
])("a dragged clip snaps: %s", (_, frame, playheadFrame, snap, start) => {
  const clips = trackPlacements({ track: track("t", "a@0+4 b@16+100") });
  expect(snapStartFrame({ frame, clips, excludeSceneId: "x", playheadFrame, snap })).toBe(start);
});

test.each([
  ["a@20+10", 20, 10, 30],
  ["a@20+10", 10, 10, 10],
  ["a@0+10 b@15+10", 9, 10, 25],
])(
  "beside %s, a clip wanted at %s for %s frames starts at %s",
  (layout, desiredFrom, durationInFrames, start) => {
    const clips = trackPlacements({ track: track("t", layout) });
    expect(nearestValidStart({ clips, sceneId: "x", desiredFrom, durationInFrames })).toBe(start);
  },
);

const level = video(track("low", "a@0+30 b@40+20 c@60+10"), track("high", "d@100+30"));
const move = (sceneId: string, targetTrackId: string, startFrame: number) =>
  moveScene({ manifest: level, sceneId, targetTrackId, startFrame, snap: false });

test.each([
  ["along its track", move("a", "low", 80), { low: "b@40+20 c@60+10 a@80+30" }],
  ["to another track", move("b", "high", 3), { low: "a@0+30 c@60+10", high: "b@3+20 d@100+30" }],
  ["onto another clip", move("c", "high", 105), { low: "a@0+30 b@40+20", high: "c@90+10 d@100+30" }],
  [
    "end past the next clip",
    trimSceneEnd({ manifest: level, sceneId: "a", durationInFrames: 99 }),
    { low: "a@0+40 b@40+20 c@60+10" },
  ],
  [
    "end to nothing",
    trimSceneEnd({ manifest: level, sceneId: "b", durationInFrames: -1 }),
    { low: "a@0+30 b@40+1 c@60+10" },
  ],
  [
    "start past the clip before",
    trimSceneStart({ manifest: level, sceneId: "b", startFrame: 5 }),
    { low: "a@0+30 b@30+30 c@60+10" },
  ],
  [
    "start past its end",
    trimSceneStart({ manifest: level, sceneId: "b", startFrame: 90 }),
    { low: "a@0+30 b@59+1 c@60+10" },
  ],
  ["deleted", deleteScene({ manifest: level, sceneId: "b" }), { low: "a@0+30 c@60+10" }],
  [
    "copied into the free place nearby",
    duplicateScene({ manifest: level, sceneId: "c" }).manifest,
    { low: "a@0+30 b@40+20 c@60+10 c-2@70+10" },
  ],
  [
    "copied where there is no room after it",
    duplicateScene({ manifest: level, sceneId: "b" }).manifest,
    { low: "a@0+30 b@40+20 c@60+10 b-2@70+20" },
  ],
])("a clip is moved or trimmed and no other moves: %s", (_, edited, layout) => {
  expect(layoutOf(edited)).toEqual({ ...layoutOf(level), ...layout });
});

const nested = video({
  id: "main",
  clips: [
    scene("s", 60, track("in", "x@0+60"), { id: "deep", clips: [scene("t", 40, track("in", "y@10+30"))] }),
  ],
});

test("copies get ids of their own, inside scenes too", () => {
  const { manifest, clipId, idMap } = duplicateScene({
    manifest: nested,
    sceneId: "s",
    reservedIds: ["x-2"],
  });
  expect(clipId).toBe("s-2");
  expect(Object.fromEntries(idMap)).toEqual({ s: "s-2", x: "x-3", t: "t-2", y: "y-2" });
  expect(tracksAtFocus({ manifest, focusStack: ["s-2"] }).map(({ id }) => id)).toEqual(["in", "deep"]);
  const again = duplicateScene({ manifest, sceneId: "s-2" });
  expect(again.clipId).toBe("s-2-2");
});

test("a scene is never longer than its content", () => {
  expect(layoutOf(trimSceneEnd({ manifest: nested, sceneId: "s", durationInFrames: 99 }))).toEqual({
    main: "s@0+60",
  });
});

type LevelEdit = Parameters<typeof editLevel>[0]["edit"];
const trimTo =
  (sceneId: string, durationInFrames: number): LevelEdit =>
  (manifest, end) =>
    trimSceneEnd({ manifest, sceneId, durationInFrames, end });
const moveTo =
  (sceneId: string, startFrame: number): LevelEdit =>
  (manifest, end) =>
    moveScene({ manifest, sceneId, targetTrackId: "in", startFrame, end });
const copy =
  (sceneId: string): LevelEdit =>
  (manifest, end) =>
    duplicateScene({ manifest, sceneId, end }).manifest;

test.each<[string, number, LevelEdit, string]>([
  ["shrinks with it", 30, trimTo("b", 5), "s@0+15: a@0+10 b@10+5"],
  ["grows with it", 30, trimTo("b", 40), "s@0+50: a@0+10 b@10+40"],
  ["grows for a copy", 30, copy("b"), "s@0+50: a@0+10 b@10+20 b-2@30+20"],
  ["grows up to the next clip", 30, trimTo("b", 500), "s@0+90: a@0+10 b@10+80"],
  ["grows for a clip up to the next one", 30, moveTo("a", 500), "s@0+90: b@10+20 a@80+10"],
  ["follows although it was rounded off", 28, copy("b"), "s@0+50: a@0+10 b@10+20 b-2@30+20"],
  ["stays as short as it was cut", 20, trimTo("b", 500), "s@0+20: a@0+10 b@10+20"],
  ["keeps its clips before its cut", 20, moveTo("b", 500), "s@0+20: a@0+10 b@19+20"],
  ["is no longer than what is left", 20, trimTo("b", 1), "s@0+11: a@0+10 b@10+1"],
])("a scene that ends with its content or before: %s", (_, durationInFrames, edit, layout) => {
  const inside = track("in", "a@0+10 b@10+20");
  const manifest = video({
    id: "main",
    clips: [scene("s", durationInFrames, inside), ...track("", `next@${90 - durationInFrames}+10`).clips],
  });
  const edited = editLevel({ manifest, focusStack: ["s"], edit });
  const { in: clips } = layoutOf({ tracks: tracksAtFocus({ manifest: edited, focusStack: ["s"] }) });
  expect(`${layoutOf(edited).main}`).toBe(`${layout.split(":")[0]} next@90+10`);
  expect(clips).toBe(layout.split(": ")[1]);
});

test("the scenes around a scene follow, too", () => {
  const edited = editLevel({ manifest: nested, focusStack: ["s", "t"], edit: trimTo("y", 80) });
  expect(layoutOf(edited)).toEqual({ main: "s@0+90" });
  const rounded = video({ id: "main", clips: [scene("s", 29, track("in", "a@0+10 b@10+20"))] });
  expect(editLevel({ manifest: rounded, focusStack: ["s"], edit: moveTo("b", 25), end: 29 })).toEqual(
    rounded,
  );
  const full = video({ id: "main", clips: [scene("s", 10, track("in", "a@0+10 b@10+20"))] });
  expect(() => editLevel({ manifest: full, focusStack: ["s"], edit: copy("a") })).toThrow("overlaps");
});

test.each([
  [
    "the last clip, though it is a full scene",
    () => deleteScene({ manifest: nested, sceneId: "s" }),
    "Cannot delete the last clip",
  ],
  [
    "a clip that isn't on the level",
    () => deleteScene({ manifest: nested, sceneId: "x" }),
    'Unknown scene "x"',
  ],
  ["a move to no track", () => move("a", "gone", 0), 'Unknown track "gone"'],
  [
    "a level that is gone",
    () => tracksAtFocus({ manifest: nested, focusStack: ["x"] }),
    'Unknown scene "x" in focus stack',
  ],
  [
    "a blank title",
    () => editTrack({ manifest: level, trackId: "low", title: " " }),
    new TrackEditError("A track needs a title."),
  ],
  [
    "the last track",
    () => deleteTrack({ manifest: nested, trackId: "main" }),
    new TrackEditError("A video must keep at least one track."),
  ],
  [
    "a second track of an id",
    () => addTrack({ manifest: level, id: "low" }),
    'Track id "low" already exists',
  ],
])("refused: %s", (_, edit, error) => {
  expect(edit).toThrow(error);
});

test.each([
  [2, "a@6+2 s@8+14", "x@2+12"],
  [25 / 30, "a@3+1 s@4+5", "x@0+5"],
  [1 / 30, "a@0+1 s@1+1", "x@0+1"],
])(
  "at %d times the frame rate each cut stays at its time, to the nearest frame",
  (factor, layout, inside) => {
    const inner = scene("s", 7, track("in", "x@1+6"));
    const { tracks } = video({ id: "main", clips: [...track("", "a@3+1").clips, inner] });
    const retimed = retimeTracks(tracks, factor);
    expect(layoutOf({ tracks: retimed })).toEqual({ main: layout });
    expect(layoutOf(retimed[0]!.clips[1] as SceneClip)).toEqual({ in: inside });
    expect(validateSceneDurations({ ...nested, tracks: retimed })).toEqual([]);
  },
);

test("tracks are added, described and deleted", () => {
  const added = addTrack({ manifest: video(track("track", ""), track("track-3", "")) });
  expect(added.tracks.at(-1)).toEqual({ id: "track-2", title: "track-2", clips: [] });
  const edited = editTrack({ manifest: added, trackId: "track-2", title: " A \n b ", description: " note " });
  expect(edited.tracks.at(-1)).toEqual({ id: "track-2", title: "A b", description: "note", clips: [] });
  expect(
    editTrack({ manifest: edited, trackId: "track-2", description: " " }).tracks.at(-1),
  ).not.toHaveProperty("description");
  expect(deleteTrack({ manifest: edited, trackId: "track" }).tracks.map(({ id }) => id)).toEqual([
    "track-3",
    "track-2",
  ]);
});

test("the user steps into scenes and out again", () => {
  const outside = { focusStack: [], isolatedClipId: null };
  const inScene = focusAfterOpen({ focus: outside, clipId: "s", type: "scene" });
  const isolated = focusAfterOpen({ focus: inScene, clipId: "x", type: "component" });
  expect(isolated).toEqual({ focusStack: ["s"], isolatedClipId: "x" });
  expect(focusAfterOpen({ focus: isolated, clipId: "x", type: "component" })).toEqual(inScene);
  expect(focusAfterOpen({ focus: isolated, clipId: "s", type: "scene" })).toEqual(outside);
  expect(focusAfterLeave({ focus: isolated })).toEqual(inScene);
  expect(focusAfterLeave({ focus: outside })).toBe(outside);
  expect(timelineZoomMemoryKey({ focusStack: ["intro scene"], isolatedSceneId: "a/b" })).toBe(
    "intro%20scene::isolate:a%2Fb",
  );
  expect(timelineZoomMemoryKey({ focusStack: [] })).toBe("root");
});

test("prop edits are laid over clips at every depth, and found again", () => {
  const overrides = { y: { size: 2 }, s: {} };
  const edited = applyScenePropOverrides({ manifest: nested, overrides });
  expect(diffScenePropOverrides({ from: nested, to: edited })).toEqual({ y: { size: 2 } });
  expect(diffScenePropOverrides({ from: edited, to: nested })).toEqual({ y: {} });
  expect(applyScenePropOverrides({ manifest: nested, overrides: {} })).toBe(nested);
});

test.each<[string, VideoManifest, boolean]>([
  [
    "formats and component files",
    { ...level, formats: [{ id: "x", aspectRatio: "1:1", width: 1, height: 1 }] },
    true,
  ],
  ["nothing but where a clip lies", move("a", "low", 5), false],
  ["a title", updateScene({ manifest: level, sceneId: "d", title: "New" }), false],
  ["props", applyScenePropOverrides({ manifest: level, overrides: { d: { a: 1 } } }), false],
])("to the editor, timelines that differ in %s are equal or not", (_, other, equal) => {
  expect(studioManifestEqual({ left: level, right: structuredClone(other) })).toBe(equal);
});
