import { expect, test } from "vitest";
import type { VideoSettings } from "../../../shared/media/video-models.ts";
import { clip, scene } from "../testing/board.ts";
import { orderByDependencies } from "./order.ts";
import { planVideo, type PlanContext } from "./plan.ts";

const plan = (settings: VideoSettings, context: Partial<PlanContext> = {}) =>
  planVideo({
    board: {
      scenes: [
        scene("1", {
          image: "one.png",
          assets: [clip("a", {}, { path: "a.mp4", detail: "Dawn\nUse: first" }), clip("b", settings)],
        }),
        scene("2", { image: "two.png", assets: [clip("last", settings)] }),
      ],
    },
    assetId: "b",
    exists: (path) => !path.includes("gone"),
    wantedSeconds: 6.4,
    motionSeconds: null,
    hosting: true,
    ...context,
  });

const files = (count: number, extension: string) =>
  Array.from({ length: count }, (_, index) => `r${index}.${extension}`);
const unhosted = { hosting: false };
const motion = { model: "kling-2.6-motion", motionVideo: "dance.mp4" };

test.each<[VideoSettings, Partial<PlanContext>, object]>([
  [
    {},
    {},
    { mode: "frame", duration: 6, inputs: ["start: storyboard frame"], promptNotes: [], warnings: [] },
  ],
  [
    { continuesFrom: "a", endOnNextFrame: true, duration: 99 },
    {},
    {
      duration: 15,
      firstFrame: { kind: "last-frame", path: "a.mp4" },
      lastFrame: { path: "two.png" },
      promptNotes: { length: 2 },
    },
  ],
  [{ continuesFrom: "last" }, {}, { firstFrame: { path: "(pending:last)" } }],
  [
    { continuesFrom: "a", endOnNextFrame: true },
    unhosted,
    {
      mode: "text",
      promptNotes: [],
      warnings: [
        "last frame of A wasn't used: MiniMax H3 Max takes images by URL, which needs the live Ostrel service.",
        "An end frame needs a start frame too, so it wasn't used.",
      ],
    },
  ],
  [
    { endOnNextFrame: true },
    { assetId: "last" },
    { warnings: ["There's no next scene with a storyboard frame to end on."] },
  ],
  [
    { model: "veo-3.1-lite", references: files(2, "png"), endOnNextFrame: true },
    {},
    {
      mode: "text",
      warnings: [
        "Veo 3.1 Lite doesn't take references, so r0, r1 were left out.",
        "Veo 3.1 Lite works from the description only, so storyboard frame wasn't used.",
        "Veo 3.1 Lite can't land on an end frame.",
      ],
    },
  ],
  [
    { similarTo: "a" },
    {},
    { mode: "frame", promptNotes: ["Match the look of an earlier clip: Dawn."], warnings: { length: 1 } },
  ],
  [
    { model: "wan-3.0", references: files(2, "png") },
    unhosted,
    { mode: "reference", promptNotes: ["character1 is r0. character2 is r1."] },
  ],
  [
    { model: "wan-3.0", references: files(1, "png"), continuesFrom: "a" },
    {},
    { mode: "frame", references: [] },
  ],
  [{ model: "wan-3.0", similarTo: "a" }, {}, { references: [{ kind: "video", label: "A" }] }],
  [{ model: "wan-3.0", similarTo: "a" }, unhosted, { references: [{ at: 0.2 }, { at: 0.5 }, { at: 0.8 }] }],
  [
    { model: "minimax-h3", references: files(12, "png") },
    {},
    { references: { length: 9 }, warnings: ["MiniMax H3 takes up to 9 references, so 3 were left out."] },
  ],
  [
    { model: "minimax-h3", references: [...files(5, "mp4"), "face.png"] },
    {},
    {
      inputs: ["reference: r0", "reference: r1", "reference: r2", "reference: face"],
      warnings: [expect.stringContaining("2 were left out")],
    },
  ],
  [
    motion,
    { motionSeconds: 45 },
    { mode: "motion", duration: 30, inputs: ["character: storyboard frame", "motion: dance"] },
  ],
  [
    { ...motion, references: ["x.mp4", "hero.png"], similarTo: "a" },
    { motionSeconds: 2.2 },
    { duration: 3, motion: { character: { path: "hero.png" } }, warnings: { length: 1 } },
  ],
])("plans %j with %j", (settings, context, expected) => {
  expect(plan(settings, context)).toMatchObject(expected);
});

test.each<[VideoSettings, Partial<PlanContext>, string]>([
  [{}, { assetId: "x" }, "That AI video item is not on the storyboard."],
  [{ model: "flux-3-video" }, {}, `"flux-3-video" isn't a video model Ostrel offers.`],
  [{ continuesFrom: "b" }, {}, "A clip can't be continuing from itself."],
  [{ similarTo: "x" }, {}, "The clip this one is matching is no longer on the storyboard."],
  [{ references: ["assets/notes.txt"] }, {}, "notes isn't an image or video"],
  [{ references: ["gone.png"] }, {}, "The reference gone.png is missing"],
  [{ model: "wan-2.6-reference-flash" }, {}, "Add at least one reference image or clip."],
  [{ model: "wan-3.0", references: ["a.mp4"] }, unhosted, "Reference clips need hosted storage."],
  [{ model: "minimax-h3", references: ["a.png"] }, unhosted, "needs hosted storage for reference images."],
  [{ model: motion.model }, {}, "Choose a motion video for this item."],
  [{ ...motion, motionVideo: "a.png" }, {}, "is missing or isn't a video."],
  [motion, unhosted, "needs hosted storage for the motion clip."],
  [motion, { exists: (path) => path === "dance.mp4" }, "needs a character image."],
])("refuses %j with %j", (settings, context, message) => {
  expect(() => plan(settings, context)).toThrow(message);
});

test("clips come after their sources, and a loop is named", () => {
  const media = [
    clip("a", { continuesFrom: "b", similarTo: "c" }),
    clip("b", { similarTo: "b" }),
    clip("c", { continuesFrom: "d" }),
    clip("d", { similarTo: "c" }),
  ];
  expect(orderByDependencies({ scenes: [], media }, ["a", "x", "c", "b", "a"])).toEqual(["b", "c", "a", "x"]);
  expect(() => orderByDependencies({ scenes: [], media }, ["a", "c", "d"])).toThrow(
    "in a loop: C → D → C. Unlink",
  );
});
