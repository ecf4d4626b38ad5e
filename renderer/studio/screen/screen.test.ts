import { expect, test } from "vitest";
import { parseVideoManifest } from "../../../src/shared/schema/browser.ts";
import type { Diagnostic, StudioSnapshot } from "../../../src/shared/studio-protocol.ts";
import { clampDockHeight } from "./dock/dock-height.ts";
import { StudioFocus } from "./focus.ts";
import { shownLevel } from "./level.ts";
import { studioPresence } from "./presence.ts";
import { videoProblems } from "./problems.ts";

const clip = (id: string, more: object = {}) => ({
  ...{
    id,
    title: `${id}!`,
    type: "component",
    component: `../../components/${id}.tsx`,
    durationInFrames: 30,
  },
  ...more,
});
const manifest = parseVideoManifest({
  schemaVersion: 4,
  slug: "demo",
  title: "Demo",
  formats: [{ id: "tall", aspectRatio: "9:16", width: 1080, height: 1920 }],
  tracks: [
    { id: "low", clips: [clip("a"), clip("b", { gapBeforeFrames: 10 })] },
    {
      id: "high",
      title: "High",
      clips: [clip("s", { type: "scene", tracks: [{ id: "in", clips: [clip("c"), clip("d")] }] })],
    },
  ],
});

test("stepping in and out leads along the video's scenes, and drops what has gone or is out of sight", () => {
  const focus = new StudioFocus();
  const where = () => {
    const { path, durationInFrames, tracks, outer } = shownLevel(manifest, focus.state);
    const trail = path.map(({ title }) => title).join(" > ");
    return [trail, durationInFrames, tracks[0]!.id, outer?.title, focus.state.selectedClipId];
  };
  focus.select("s");
  expect(where()).toEqual(["Demo", 70, "low", undefined, "s"]);
  expect(focus.open("s", "scene")).toBe(true);
  expect(where()).toEqual(["Demo > s!", 30, "in", "Demo", null]);
  focus.select("d");
  expect(focus.open("d", "component")).toBe(true);
  expect(where()).toEqual(["Demo > s! > d!", 30, "in", "Demo", "d"]);
  expect(focus.leave()).toBe(true);
  expect(where()).toEqual(["Demo > s!", 30, "in", "Demo", "d"]);
  expect(focus.open("s", "scene")).toBe(false);
  expect(where()).toEqual(["Demo", 70, "low", undefined, null]);
  expect(focus.leave()).toBe(false);
  focus.select("d");
  focus.open("d", "component", ["s"]);
  expect(where()).toEqual(["Demo > s! > d!", 30, "in", "Demo", "d"]);
  focus.leaveTo(0);

  focus.open("s", "scene");
  focus.select("d");
  focus.keepExisting({ ...manifest, tracks: [manifest.tracks[0]!] });
  expect(focus.state).toEqual({ focusStack: [], isolatedClipId: null, selectedClipId: null });
});

test("the assistant is told what lies under the playhead", () => {
  const look = (frame: number, focused: Partial<StudioFocus["state"]> = {}) => {
    const focus = { focusStack: [], isolatedClipId: null, selectedClipId: null, ...focused };
    const level = shownLevel(manifest, focus);
    const view = {
      manifest,
      formatId: "tall",
      isSaved: false,
      panel: "timeline",
      playing: false,
      frame,
    } as const;
    return studioPresence({ ...level, ...focus, ...view });
  };
  const ids = (clips: { id: string }[]) => clips.map(({ id }) => id);

  expect(look(45, { selectedClipId: "b" })).toMatchObject({
    format: "9:16 1080×1920",
    playheadScope: "video",
    unsaved: true,
    selectedClip: { id: "b", title: "b!", kind: "element", trackTitle: "low", startFrame: 40 },
    selectedLocalFrame: 5,
  });
  expect(ids(look(29).atPlayhead)).toEqual(["a", "s"]);
  expect(ids(look(30, { selectedClipId: "a" }).atPlayhead)).toEqual([]);
  expect(look(30, { selectedClipId: "a" }).selectedLocalFrame).toBeUndefined();
  expect(look(3, { focusStack: ["s"], selectedClipId: "a" })).toMatchObject({
    playheadScope: "scene",
    focus: [{ id: "s", title: "s!" }],
    selectedClip: undefined,
    atPlayhead: [{ id: "c" }],
  });
  expect(look(3, { isolatedClipId: "b", selectedClipId: "b" })).toMatchObject({
    playheadScope: "element",
    selectedLocalFrame: 3,
    atPlayhead: [],
  });
});

test("a problem marks the clips that it belongs to", () => {
  const problem = (id: string, more: Partial<Diagnostic>): Diagnostic => ({
    ...{ id, severity: "error", source: "render", message: id, ...more },
  });
  const snapshot = {
    video: "demo",
    componentMap: {
      "../../components/a.tsx": "components/a.tsx",
      "../../components/b.tsx": "../outside.tsx",
    },
    diagnostics: [
      problem("loops", { source: "hang", module: "components/a.tsx" }),
      problem("fails", { clipId: "d" }),
      problem("odd", { severity: "warning", clipId: "c" }),
    ],
  } as unknown as StudioSnapshot;
  const { errors, problemClipIds, disabledClipIds } = videoProblems(snapshot, manifest);
  // What isn't compiled yet is no problem.
  expect(errors.map(({ id }) => id)).toEqual(["loops", "fails", "missing:../../components/b.tsx"]);
  expect([...problemClipIds].sort()).toEqual(["a", "b", "d"]);
  expect([...disabledClipIds]).toEqual(["a"]);
});

test("the dock leaves room for the picture", () => {
  const heights = [400, 350, 1000].map((shellHeight) => clampDockHeight({ height: Infinity, shellHeight }));
  expect(heights).toEqual([151, 144, 560]);
  expect(clampDockHeight({ height: 0, shellHeight: 1000 })).toBe(144);
});
