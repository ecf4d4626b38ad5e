import { renderToStaticMarkup } from "react-dom/server";
import { beforeAll, expect, test } from "vitest";
import type { Clip, ComponentClip, VideoManifest } from "../../src/shared/schema/manifest.ts";
import { viewDuration } from "../../src/shared/schema/placements.ts";
import type { StageView } from "../../src/shared/stage-protocol.ts";
import { StoryboardProvider, useCurrentFrame, useSceneId } from "../engine/core/index.ts";
import { keepUnchanged } from "../keep-unchanged.ts";
import { state } from "../state.ts";
import { composeView } from "./compose.tsx";
import { withoutHiddenTracks } from "./hidden-tracks.ts";

const clip = (id: string, durationInFrames: number, more: Partial<ComponentClip> = {}): Clip => ({
  id,
  title: id,
  type: "component",
  component: "Show.tsx",
  durationInFrames,
  ...more,
});

/** Ten frames in, a scene with two tracks of the same id; above it all, a longer track. */
const manifest: VideoManifest = {
  schemaVersion: 4,
  slug: "test",
  title: "Test",
  fps: 30,
  formats: [{ id: "a", aspectRatio: "1:1", width: 10, height: 10 }],
  assetsRoot: ".",
  tracks: [
    {
      id: "main",
      clips: [
        clip("first", 10),
        {
          id: "scene",
          title: "Scene",
          type: "scene",
          props: { a: 0, b: 2 },
          durationInFrames: 20,
          tracks: [
            { id: "inner", clips: [clip("low", 20, { props: { a: 1 } })] },
            { id: "inner", clips: [clip("high", 5, { gapBeforeFrames: 5 })] },
          ],
        },
      ],
    },
    { id: "top", clips: [clip("long", 60)] },
  ],
};

beforeAll(() => {
  function Show(props: object) {
    return `${useSceneId()}@${useCurrentFrame()}${JSON.stringify(props)} `;
  }
  state.componentMap = { "Show.tsx": "Show.tsx" };
  state.loaded = new Map([["Show.tsx", { id: "Show.tsx", version: "1", code: "", component: Show }]]);
});

test.each<[string, Partial<StageView>, number, number, string[]]>([
  ["the whole video", {}, 16, 60, ['low@6{"a":1,"b":2}', 'high@1{"a":0,"b":2}', "long@16{}"]],
  [
    "overrides over a scene's and a clip's props",
    { propOverrides: { scene: { b: 3 }, low: { a: 5 } } },
    10,
    60,
    ['low@0{"a":5,"b":3}', "long@10{}"],
  ],
  ["a hidden track, which still counts in the length", { hiddenTracks: ["top"] }, 0, 60, ["first@0{}"]],
  ["a track hidden in its scene", { hiddenTracks: ["scene/inner", "inner"] }, 16, 60, ["long@16{}"]],
  [
    "a scene that was stepped into",
    { focusStack: ["scene"] },
    6,
    20,
    ['low@6{"a":1,"b":2}', 'high@1{"a":0,"b":2}'],
  ],
  [
    "one clip alone, also from a hidden track",
    { isolatedClipId: "high", hiddenTracks: ["main"] },
    2,
    5,
    ['high@2{"a":0,"b":2}'],
  ],
  ["ids of the wrong kind", { isolatedClipId: "scene", focusStack: ["first"] }, 40, 60, ["long@40{}"]],
])("draws %s", (_name, part, frame, length, drawn) => {
  const view = { formatId: "", focusStack: [], isolatedClipId: null, propOverrides: {}, ...part };
  const durationInFrames = viewDuration(manifest, view);
  expect(durationInFrames).toBe(length);
  const markup = renderToStaticMarkup(
    <StoryboardProvider frame={frame} config={{ id: "", fps: 30, width: 10, height: 10, durationInFrames }}>
      {composeView(manifest, view).content}
    </StoryboardProvider>,
  );
  const text = markup.replace(/<[^>]*>/g, "").replaceAll("&quot;", '"');
  expect(text.trim().split(" ")).toEqual(drawn);
});

test("what didn't change stays the same object", () => {
  expect(withoutHiddenTracks({ manifest, hidden: ["elsewhere"] })).toBe(manifest);
  expect(withoutHiddenTracks({ manifest, hidden: ["top"] }).tracks[0]).toBe(manifest.tracks[0]);

  const next = structuredClone(manifest);
  expect(keepUnchanged(manifest, next)).toBe(manifest);
  const edited = structuredClone(manifest);
  edited.tracks[0]!.clips.unshift(clip("new", 3));
  edited.tracks[1]!.clips[0]!.title = "Edited";
  const kept = keepUnchanged(manifest, edited);
  expect(kept).toEqual(edited);
  expect(kept.tracks[0]!.clips.slice(1)).toEqual(manifest.tracks[0]!.clips);
  expect(kept.tracks[0]!.clips[2]).toBe(manifest.tracks[0]!.clips[1]);
  expect(kept.tracks[1]).not.toBe(manifest.tracks[1]);
});
