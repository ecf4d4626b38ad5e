import type { Brief } from "../../../shared/workspace/brief.ts";
import type { MediaItemKind, Scene, StoryboardSource } from "../../../shared/workspace/storyboard.ts";
import { briefSection, clipBlock, joinParts } from "../art-direction.ts";

/** What an attached picture is to the frame, in the order in which they are attached. */
export const ROLES = {
  before: "the storyboard frame immediately before this one",
  after: "the storyboard frame immediately after this one",
  current: "the current storyboard frame to revise",
  style: "a style reference, not a frame to copy",
} as const;
export type Role = keyof typeof ROLES;

export interface FrameContext {
  brief: Brief;
  scene: Scene;
  narration: string;
  aspectRatio: string;
  before?: Scene;
  after?: Scene;
  attached: readonly Role[];
}

const PICTURE_KINDS: ReadonlySet<MediaItemKind> = new Set(["image", "video", "generated-video"]);

export function buildFramePrompt({
  brief,
  scene,
  narration,
  aspectRatio,
  before,
  after,
  attached,
}: FrameContext): string {
  const detail = (label: string, value: string | undefined) => value?.trim() && `${label}: ${value.trim()}`;
  const pictures = (scene.assets ?? [])
    .filter(({ kind }) => PICTURE_KINDS.has(kind))
    .map((item) => `${item.kind}: ${item.title}. ${item.detail}`)
    .join("\n");
  const style = briefSection(brief, "style guidelines");
  const messages = briefSection(brief, "key messages");
  const wording = scene.onScreenText.trim().replaceAll('"', "'");
  return joinParts("\n", [
    "One frame of a finished explainer video, as if the playhead stopped here. A concise screen, not a comic page, not a contact sheet, and not a photograph of a storyboard.",
    "It belongs to a single video. Keep the same safe margin, type size, palette, and alignment as the other frames.",
    `Video: ${brief.title.trim() || "Untitled"}`,
    detail("Tone", brief.details.tone),
    detail("Audience", brief.details.audience),
    detail("Platform", brief.details.platform),
    `Frame: ${aspectRatio}. Compose for that crop and keep the subject inside a safe margin.`,
    sourceNote(scene),
    `Scene: ${scene.title.trim() || "Untitled scene"}`,
    `The single idea: ${ideaOf(scene) || "The scene's key point"}`,
    `What the viewer sees: ${scene.visual.trim() || "One clear primary element for that idea, with quiet context around it."}`,
    pictures && `Picture assets in this frame:\n${clipBlock(pictures, 600)}`,
    narration.trim() &&
      `Spoken context, for meaning only. Do not render any of this as text: ${clipBlock(narration, 500)}`,
    (before || after) && "Neighbouring beats, for continuity only. Do not depict them in this frame.",
    before && neighbourNote("Beat before", before),
    after && neighbourNote("Beat after", after),
    style
      ? `Art direction from the brief. Follow this palette, medium, type, and imagery. Do not invent a different look.\n${clipBlock(style, 1800)}`
      : "Art direction: clean motion-graphics screen. One primary element, a quiet background, and generous negative space.",
    messages &&
      `Key messages the frame should support. Do not print them as a paragraph.\n${clipBlock(messages, 400)}`,
    wording
      ? `On-screen text: render exactly this wording, and no other words: "${wording}". Keep it short, legible, high contrast, and clear of the edges.`
      : "Do not render any words, letters, captions, logos, or watermarks.",
    "Composition: one primary subject, quiet secondary context, an inert background, and negative space. Align elements to one grid. No collage, no film-strip border, and no application chrome.",
    attached.includes("style") &&
      "Style references are inspiration only: palette, medium, texture, and type. Do not copy their subjects or any writing in them.",
  ]);
}

const SOURCE_PHRASES: Readonly<Record<StoryboardSource, string>> = {
  component: "a code-drawn motion-graphics screen",
  image: "a generated still sitting inside that same screen",
  footage: "real video footage, photographic, inside the same crop and type",
  "generated-video": "an AI-video still, cinematic, inside the same crop and type",
};

function sourceNote({ sources = ["component"] }: Scene): string {
  const phrases = sources.map((source) => SOURCE_PHRASES[source]);
  const listed = joinParts(" and ", [phrases.slice(0, -1).join(", "), phrases.at(-1)]);
  return `This beat is made with ${listed}. Draw one snapshot of that finished screen.`;
}

const ideaOf = (scene: Scene): string => scene.keyPoint.trim() || scene.title.trim();

const neighbourNote = (label: string, scene: Scene): string =>
  joinParts(". ", [`${label}: ${ideaOf(scene) || "the neighbouring beat"}`, clipBlock(scene.visual, 280)]);

const LEGEND_HEADING = "Attached images, in order:";

const MATCH_NEIGHBOURS =
  "Match palette, type, spacing, and crop with the neighbouring frames. Do not copy a neighbour's subject into this frame.";
const REVISE_CURRENT =
  "Revise the current frame. Keep its medium and palette unless this prompt asks for a change.";

/** The prompt with a legend of the attached pictures. */
export function withLegend(prompt: string, attached: readonly Role[]): string {
  if (attached.length === 0) return prompt;
  return joinParts("\n", [
    `${prompt}\n\n${LEGEND_HEADING}`,
    ...attached.map((role, index) => `${index + 1}. ${ROLES[role]}`),
    MATCH_NEIGHBOURS,
    attached.includes("current") && REVISE_CURRENT,
  ]);
}

const LEGEND_LINES = new Set([LEGEND_HEADING, ...Object.values(ROLES), MATCH_NEIGHBOURS, REVISE_CURRENT]);

/** An earlier prompt's own words: other pictures are attached by now. */
export const withoutLegend = (prompt: string): string =>
  prompt
    .split("\n")
    .filter((line) => !LEGEND_LINES.has(line.replace(/^\d\. /, "").trim()))
    .join("\n")
    .trim();
