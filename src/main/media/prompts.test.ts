import { expect, test } from "vitest";
import { DEFAULT_DETAILS, type Brief } from "../../shared/workspace/brief.ts";
import type { MediaItemKind } from "../../shared/workspace/storyboard.ts";
import { starterBriefBody } from "../workspace/index.ts";
import { buildFramePrompt } from "./images/frame-prompt.ts";
import { frameSize, nearestAspectRatio } from "./images/render-image.ts";
import { mediaPrompt } from "./items/prompt.ts";
import { item, scene } from "./testing/board.ts";

const brief: Brief = {
  title: "Harbour",
  details: { ...DEFAULT_DETAILS, tone: "Calm", audience: " " },
  body: `## Style Guidelines\n\nInk on paper  \n${"x".repeat(2000)}\n\n## Key messages\n\nBoats leave early`,
};

test.each([
  [1920, 1080, "16:9", "1520x848"],
  [1080, 1920, "9:16", "864x1536"],
  [1080, 1080, "1:1", "1152x1152"],
  [1080, 1350, "3:4", "1024x1280"],
  [5000, 500, "16:9", "3616x1200"],
])("%i × %i is asked for as %s or %s", (width, height, ratio, size) => {
  expect([nearestAspectRatio({ width, height }), frameSize({ width, height })]).toEqual([ratio, size]);
});

test("a frame's prompt has a line for each thing that is known, in order", () => {
  const lines = buildFramePrompt({
    brief,
    scene: scene("2", {
      onScreenText: 'Say "ahoy"',
      sources: ["component", "image", "footage"],
      assets: [item("gull", "image", { detail: "White" }), item("bed", "music")],
    }),
    narration: "Welcome.",
    aspectRatio: "9:16",
    before: scene("1", { visual: "Fog" }),
    attached: ["style"],
  }).split("\n");
  expect(lines.slice(2)).toEqual(
    [
      /^Video: Harbour$/,
      /^Tone: Calm$/,
      /^Frame: 9:16\./,
      /screen, a generated still .* and real video footage/,
      /^Scene: Scene 2$/,
      /^The single idea: Scene 2$/,
      /^What the viewer sees: One clear/,
      /^Picture assets/,
      /^image: GULL\. White$/,
      /as text: Welcome\.$/,
      /^Neighbouring beats/,
      /^Beat before: Scene 1\. Fog$/,
      /^Art direction from the brief/,
      /^Ink on paper$/,
      /^x{1786}…$/,
      /^Key messages/,
      /^Boats leave early$/,
      /words: "Say 'ahoy'"\./,
      /^Composition/,
      /^Style references/,
    ].map((line) => expect.stringMatching(line)),
  );
});

test("a brief that nobody has written yet directs nothing", () => {
  const untouched = { ...brief, body: starterBriefBody("A film") };
  const frame = buildFramePrompt({
    brief: untouched,
    scene: scene("1"),
    narration: "",
    aspectRatio: "1:1",
    attached: [],
  });
  expect(frame).toContain("\nArt direction: clean motion-graphics screen.");
  expect(frame).not.toMatch(/from the brief|Key messages/);
  expect(mediaPrompt({ brief: untouched, asset: item("a", "image"), scene: null })).not.toContain(
    "the brief",
  );
});

test.each<[MediaItemKind, RegExp]>([
  ["music", /^A\. Slow\nstrings Mood: Calm\. Instrumental\. .* uncluttered\. Revision: softer$/],
  ["sound", /^A\. Slow\nstrings\. Revision: softer$/],
  [
    "image",
    /^An art asset.*\n\nA\. Slow\nstrings\n\nIt is used in the scene "Scene 1": Fog\n\nArt direction from the brief:\nInk on paper\nx{986}…\n\nNo paragraphs.*\n\nRevision: softer$/,
  ],
  ["generated-video", /^A short clip.*\n\nA\. Slow\nstrings\n\n[^]*x…\n\nRevision: softer$/],
])("the prompt of a %s item ends its description at Use:", (kind, prompt) => {
  const asset = item("a", kind, { detail: "Slow\nstrings\n  USE: under the title\nand fade it" });
  expect(mediaPrompt({ brief, asset, scene: scene("1", { visual: "Fog" }), note: " softer " })).toMatch(
    prompt,
  );
  expect(() =>
    mediaPrompt({ brief, asset: { ...asset, title: " ", detail: "Use: it" }, scene: null }),
  ).toThrow("Describe this item");
});
