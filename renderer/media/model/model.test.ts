import { describe, expect, test, vi } from "vitest";
import type { BackgroundEffect } from "../../../src/shared/background.ts";
import type { BackgroundStatus } from "../../../src/shared/media/background-jobs.ts";
import { videoModel, type VideoSettings } from "../../../src/shared/media/video-models.ts";
import type { Storyboard, VideoGeneration } from "../../../src/shared/workspace/storyboard.ts";
import { person, scene, script, section, voice } from "../../planning/testing/documents.ts";
import { item } from "../testing/answers.ts";
import { generatedWith, moveAsset } from "./board-edits.ts";
import { buildEntries, type EntryOperations, type EntrySources } from "./entries.ts";
import {
  groupEntries,
  NO_FILTERS,
  offeredFilters,
  readyCount,
  type Filters,
  type Grouping,
} from "./groups.ts";
import { NO_SELECTION, toggleSelect } from "./selection.ts";
import { addReferences, chooseModel, videoFields } from "./video-settings.ts";

const BOARD: Storyboard = {
  media: [item("bed", "music", { path: "assets/a.mp3", origin: "brief" }), item("bed", "image")],
  scenes: [
    scene("one", {
      sectionIds: ["spoken", "gone"],
      assets: [
        item("lost", "image", { path: "assets/lost.png", sectionId: "spoken" }),
        item("Chart", "component"),
        item("Globe", "component"),
      ],
    }),
    scene("two", {
      sectionIds: ["spoken", "mine", "heard"],
      assets: [item("film", "video", { path: "assets/a.mp4" }), item("logo", "reference")],
    }),
    scene("three"),
  ],
};
const SCRIPT = script(
  [voice("Ann"), person("Bo")],
  [
    section("stray", "nobody"),
    section("mine", "bo"),
    section("spoken", "ann", { audio: "assets/a.mp3" }),
    section("heard", "bo", { recording: { path: "assets/a.mp4", start: 2, end: 5 } }),
  ],
);

const build = (sources: Partial<EntrySources> = {}) =>
  buildEntries(
    {
      slug: "trip",
      board: BOARD,
      script: SCRIPT,
      sizes: new Map(["assets/a.mp3", "assets/a.mp4"].map((path) => [path, 10])),
      componentPaths: ["components/Chart.tsx"],
      thumbnails: new Map(),
      backgroundStatuses: new Map(),
      busy: new Set(),
      ...sources,
    },
    { openScript: vi.fn() } as unknown as EntryOperations,
  );

describe("entries", () => {
  test("stand in scene order, each with its state and actions", () => {
    const edit = "Edit description";
    const [remove, toScript] = ["Remove from media", "Edit voice and words in Script"];
    // prettier-ignore
    expect(build().map((entry) => [entry.id, entry.title, entry.status, entry.primary?.label, entry.meta, entry.menu.map(({ label }) => label)])).toEqual([
      ["bed", "bed", "ready", undefined, ["From brief"], ["Preview", edit, "Replace with a file", "Mark as sound effect", remove]],
      ["narration:spoken", "Ann", "ready", undefined, [], ["Preview", "Regenerate", "Replace with a recording", toScript]],
      ["lost", "lost", "generate", "Generate", ["spoken"], [edit, "Replace with a file", remove]],
      ["Chart", "Chart", "ready", undefined, ["Chart.tsx"], ["Preview", edit, remove]],
      ["Globe", "Globe", "build", undefined, [], [edit, remove]],
      ["narration:mine", "Bo", "import", "Import", ["Recorded by you"], ["Use a recording", toScript]],
      ["narration:heard", "Bo", "ready", undefined, ["Transcription", "From your recording"], ["Preview the recording", "Background…", "Open in Script"]],
      ["film", "film", "ready", undefined, [], ["Preview", "Background…", edit, "Replace with a file", remove]],
      ["logo", "logo", "import", "Import", [], [edit, "Use a file", remove]],
      ["narration:stray", "No speaker", "generate", "Generate", [], ["Use a recording", toScript]],
    ]);
    expect(readyCount(build())).toBe("4/8 ready");
    expect([1, 9].map((index) => build()[index]!.reference.label)).toEqual([
      "Narration · Scene 01",
      "Narration · stray",
    ]);
  });

  test("an AI clip names its model, the clip that it continues, and what was left out of it", () => {
    const generation = { warnings: ["No frame.", "No end."] } as VideoGeneration;
    const own = { path: "assets/a.mp4", generation };
    const media = [
      item("a", "generated-video", { tier: "fast", video: { continuesFrom: "gone" }, ...own }),
      item("b", "generated-video", {
        video: { model: "flux-3-video", continuesFrom: "a" },
        ...own,
        generatedAt: "2025-01-01",
      }),
    ];
    const [a, b] = build({
      board: { scenes: [], media, videoDefaults: { model: "wan-3.0", resolution: "480p" } },
    });
    expect([a!.meta, b!.meta]).toEqual([["Veo 3.1 Lite · 720p"], ["Wan 3.0 · 480p", "Continues a"]]);
    expect([a!.warning, b!.warning]).toEqual([undefined, "No frame. No end."]);
    // The person's own file has nothing to be generated again.
    expect([a!, b!].map(({ menu }) => menu.some(({ label }) => label === "Regenerate"))).toEqual([
      false,
      true,
    ]);
  });

  test.each<[BackgroundEffect, BackgroundStatus["state"], string, string, boolean]>([
    [{ mode: "enhance" }, "ready", "Enhance (no picture yet)", "pending", false],
    [{ mode: "blur", enabled: false }, "ready", "Background off", "pending", false],
    [{ mode: "blur" }, "matting", "Processing background", "busy", false],
    [{ mode: "blur" }, "error", "Background failed", "error", false],
    [{ mode: "blur" }, "cancelled", "Background blurred", "ready", false],
    [{ mode: "blur" }, "ready", "Background blurred", "ready", true],
  ])("footage with %j, %s: %s", (effect, state, label, badgeState, canPreview) => {
    const src = "assets/a.mp4";
    const { background, menu } = build({
      board: { ...BOARD, backgrounds: { [src]: effect } },
      backgroundStatuses: new Map([[src, { root: "", key: "", src, state, progress: 0.5 }]]),
    }).find(({ id }) => id === "film")!;
    expect(background).toMatchObject({ label, state: badgeState });
    expect(menu[1]!.label).toBe("Edit background…");
    expect(menu[2]!.label === "Preview with background").toBe(canPreview);
  });
});

describe("groups", () => {
  test.each<[Grouping, Partial<Filters>, string]>([
    ["type", {}, "Narration 4, Images 1, AI video 0, Footage 1, Music 1, Files 1, Components 2"],
    ["type", { type: "video" }, "AI video 0, Footage 1"],
    ["type", { type: "audio", query: " " }, "Narration 4, Music 1"],
    ["type", { todoOnly: true }, "Narration 2, Images 1, Files 1"],
    ["type", { query: " A.MP4" }, "Narration 1, Footage 1"],
    ["scene", {}, "Whole video 1, one 4, two 4, three 0, Not in a scene 1"],
    ["scene", { query: "from brief" }, "Whole video 1"],
    ["none", { query: "nothing" }, "All media 0"],
  ])("by %s with %j", (grouping, filters, expected) => {
    const groups = groupEntries(build(), BOARD.scenes, grouping, { ...NO_FILTERS, ...filters });
    expect(groups.map(({ title, entries }) => `${title} ${entries.length}`).join(", ")).toBe(expected);
  });

  test("a filter is offered while it matches something or is the current one", () => {
    expect(offeredFilters(build().slice(0, 1), "reference").map(({ label }) => label)).toEqual([
      "All",
      "Audio",
      "Files",
    ]);
  });
});

// A capital letter is toggled with Shift; "x" isn't shown.
test.each([
  ["bD", "bcd", "b"],
  ["bDA", "abcd", "b"],
  ["cbD", "bcd", "b"],
  ["bb", "", "b"],
  ["C", "c", undefined],
  ["xC", "cx", "x"],
])("toggling %s selects '%s'", (clicks, selected, anchor) => {
  const end = [...clicks].reduce(
    (now, click) => toggleSelect(now, click.toLowerCase(), click < "a", [..."abcd"]),
    NO_SELECTION,
  );
  expect([[...end.ids].sort().join(""), end.anchor]).toEqual([selected, anchor]);
});

test("a moved item goes last and loses its section; an unknown item or scene changes nothing", () => {
  const { scenes } = moveAsset(BOARD, "lost", "three");
  expect(scenes[0]!.assets).toHaveLength(2);
  expect(scenes[2]!.assets).toStrictEqual([item("lost", "image", { path: "assets/lost.png" })]);
  expect(moveAsset(BOARD, "lost", null).media!.at(-1)!.id).toBe("lost");
  expect(moveAsset(BOARD, "lost", "gone")).toBe(BOARD);
  expect(moveAsset(BOARD, "gone", null)).toBe(BOARD);
});

test("a generation makes the linked clips that lack a file, also in a loop", () => {
  const media = [
    item("a", "generated-video", { video: { continuesFrom: "b", similarTo: "made" } }),
    item("b", "generated-video", { video: { continuesFrom: "a", similarTo: "gone" } }),
    item("made", "generated-video", { path: "assets/a.mp4", video: { continuesFrom: "c" } }),
    item("c", "generated-video"),
  ];
  expect(generatedWith({ scenes: [], media }, "a", ({ path }) => !path)).toEqual(["a", "b"]);
});

describe("settings of an AI clip", () => {
  const board: Storyboard = {
    media: [item("first", "generated-video", { path: "a.mp4" }), item("still", "image", { path: "b.PNG" })],
    scenes: [scene("one", { image: "1.png" }), scene("two", { image: "2.png" })],
  };
  const [FRAME, WORDS] = ["Animates the scene's storyboard frame.", "Made from the description."];
  const SAME = "Keeps the references consistent in a new shot.";
  const LINKS = "continuesFrom similarTo";

  // prettier-ignore
  test.each<[VideoSettings, string | null, string, string]>([
    [{}, "one", `lengths ${LINKS} hasEndFrame`, FRAME],
    [{}, "two", `lengths ${LINKS}`, FRAME],
    [{ model: "flux-3-video" }, null, `lengths ${LINKS}`, WORDS],
    [{ continuesFrom: "first" }, null, `lengths ${LINKS}`, "Starts on the last frame of first."],
    [{ continuesFrom: "gone" }, null, `lengths ${LINKS}`, "Starts on the last frame of the linked clip."],
    [{ model: "veo-3.1-lite", continuesFrom: "first", references: ["b.PNG"] }, "one", "lengths similarTo", WORDS],
    [{ model: "wan-3.0" }, "two", `lengths references ${LINKS}`, FRAME],
    [{ model: "wan-3.0", similarTo: "first" }, "two", `lengths references ${LINKS}`, SAME],
    [{ model: "wan-2.7-reference" }, "one", "lengths references similarTo", SAME],
    [{ model: "kling-3.0-motion" }, "one", "references motionClips", "Copies the motion clip's movement onto the character."],
  ])("%j in scene %s shows %s", (value, sceneId, shown, sentence) => {
    const fields = videoFields({ board, sceneId }, value);
    const names = ["lengths", "references", "motionClips", "continuesFrom", "similarTo", "hasEndFrame"] as const;
    expect([names.filter((name) => fields[name]).join(" "), fields.sentence]).toEqual([shown, sentence]);
  });

  test("the only clip has nothing to link to, and inherits the video's resolution with its model", () => {
    const place = {
      board: { ...board, videoDefaults: { model: "wan-3.0", resolution: "480p" } },
      sceneId: null,
    };
    expect(videoFields({ ...place, itemId: "first" }, {})).toMatchObject({
      similarTo: undefined,
      autoResolution: "480p",
    });
    expect(videoFields(place, { model: "wan-3.0" }).autoResolution).toBe("1080p");
    // Or there would be no way to unlink it.
    expect(videoFields({ ...place, itemId: "first" }, { similarTo: "gone" }).similarTo).toEqual([]);
  });

  test("references are offered by kind, named in order and cut to the limit", () => {
    const field = (value: VideoSettings) => videoFields({ board, sceneId: null }, value).references;
    expect(field({ model: "wan-3.0", references: ["b.PNG", "c.png"] })).toMatchObject({
      label: "References (up to 5, images or clips)",
      offered: ["a.mp4"],
      note: "In the description, call them character1, character2, in this order.",
    });
    expect(field({ model: "kling-2.6-motion" })).toMatchObject({ limit: 1, offered: ["b.PNG"] });
    expect(addReferences({ references: ["a"] }, ["b", "a", "c", "d"], 3)).toEqual({
      references: ["a", "b", "c"],
    });
  });

  test.each<[string | null, number, VideoSettings]>([
    ["veo-3.1-lite", 10, { model: "veo-3.1-lite" }],
    ["veo-3.1-lite", 8, { model: "veo-3.1-lite", duration: 8 }],
    ["kling-2.6-motion", 8, { model: "kling-2.6-motion" }],
    [null, 8, { duration: 8 }],
  ])("choosing %s at %d seconds keeps the hidden settings", (model, duration, expected) => {
    const hidden = { references: ["a"], continuesFrom: "first", endOnNextFrame: true as const };
    const before = { ...hidden, model: "wan-3.0", resolution: "720p", duration };
    expect(chooseModel(before, model, videoModel("minimax-h3")!)).toStrictEqual({ ...hidden, ...expected });
  });
});
