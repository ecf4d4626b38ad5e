import type { Brief } from "../../../shared/workspace/brief.ts";
import type { MediaItem, Scene } from "../../../shared/workspace/storyboard.ts";
import { briefSection, clipBlock, joinParts } from "../art-direction.ts";

const IMAGE_OPENING = [
  "An art asset for a video component, not a finished frame of the whole scene. One piece only.",
  "A layer, icon, character or prop that will move on its own is isolated on a transparent background, without the rest of the scene. A background or a single still may fill the frame.",
  "Do not draw any instruction about how the asset will be edited.",
].join(" ");

const CLIP_OPENING =
  "A short clip for an explainer video. One continuous shot: describe the subject's motion, the camera move, and how the shot ends. No on-screen text, captions or logos.";

/** The prompt of an item of a kind that can be generated. `note` asks for a revision. */
export function mediaPrompt({
  brief,
  asset,
  scene,
  note,
}: {
  brief: Brief;
  asset: MediaItem;
  scene: Scene | null;
  note?: string;
}): string {
  const what = joinParts(". ", [asset.title.trim(), artBrief(asset.detail)]);
  if (!what) throw new Error("Describe this item before generating it.");
  const direction = note?.trim() && `Revision: ${note.trim()}`;
  if (asset.kind === "sound") return joinParts(". ", [what, direction]);
  if (asset.kind === "music") {
    const tone = brief.details.tone?.trim();
    return joinParts(" ", [
      what,
      tone && `Mood: ${tone}.`,
      "Instrumental. It sits under narration, so keep it uncluttered.",
      direction,
    ]);
  }
  const isImage = asset.kind === "image";
  const style = briefSection(brief, "style guidelines");
  return joinParts("\n\n", [
    isImage ? IMAGE_OPENING : CLIP_OPENING,
    what,
    scene && `It is used in the scene "${scene.title}": ${clipBlock(scene.visual, 400)}`,
    style && `Art direction from the brief:\n${clipBlock(style, 1000)}`,
    isImage && "No paragraphs of text. A short label only if the description asks for words on screen.",
    direction,
  ]);
}

/** The detail up to its "Use:" line. From there on it speaks to the editor, not to the generator. */
const artBrief = (detail: string): string => detail.split(/^\s*use:/im)[0]!.trim();
