/** Background pictures made by an image model from a frame of the footage, and where such pictures are saved. */
import fs from "node:fs";
import path from "node:path";
import type { Size } from "../../platform/contract.ts";
import type { ImageTier } from "../../shared/app/settings.ts";
import {
  DEFAULT_ENHANCE_PROMPT,
  DEFAULT_REPLACE_PROMPT,
  type ResolvedBackground,
} from "../../shared/background.ts";
import { slugify } from "../../shared/workspace/files.ts";
import { MEDIA_FOLDERS, placeFile, resolveInside, toRel } from "../workspace/index.ts";
import type { Engine } from "./engine/engine.ts";
import type { BackgroundJob } from "./engine/job.ts";
import { referenceFrame, shownSize } from "./engine/stills.ts";

export interface GenerationInput {
  slug: string;
  src: string;
  kind: "enhance" | "replace";
  prompt?: string;
  tier: ImageTier;
  /** Seconds of the footage. */
  referenceTime: number;
  /** Decides how the person is found in the reference frame. */
  effect: ResolvedBackground;
}

/** Asks an image model for one picture. Its bytes are empty when the model gave none. */
export type DrawPicture = (
  request: Size & { text: string; images: Uint8Array[]; tier: ImageTier },
) => Promise<{ bytes: Uint8Array; ext: string }>;

const REFERENCE_NOTE = {
  enhance: [
    "The attached image is a frame from a video recorded in this room. A person was sitting in front of the camera; the area where they were has been roughly blurred over.",
    "Rebuild that area as the room that would be visible behind them, consistent with the rest of the room.",
    "Return the room only, empty, from exactly the same camera position, framing and lens. Do not include any person or body part.",
  ].join(" "),
  replace: [
    "The attached image is a frame from the original video, for camera position, framing, lens and lighting direction only. A person was sitting in front of the camera; the area where they were has been blurred over.",
    "Return only the new empty environment, from the same camera position and framing. Do not include any person or body part.",
  ].join(" "),
};

/** Returns the saved picture, and the prompt without the note on the reference frame: that one is stored and shown. */
export async function generateBackground(
  engine: Engine,
  job: BackgroundJob,
  { slug, src, kind, prompt: ownPrompt, tier, referenceTime }: GenerationInput,
  draw: DrawPicture,
): Promise<{ image: string; prompt: string }> {
  const reference = await referenceFrame(engine, job, referenceTime);
  const prompt = ownPrompt?.trim() || (kind === "enhance" ? DEFAULT_ENHANCE_PROMPT : DEFAULT_REPLACE_PROMPT);
  const text = `${prompt}\n\n${REFERENCE_NOTE[kind]}`;
  const { bytes, ext } = await draw({ text, images: [reference], ...shownSize(job), tier });
  if (bytes.length === 0) throw new Error("The image model returned no picture. Try again.");
  const prefix = kind === "enhance" ? "enhanced" : "background";
  return { image: await savePicture({ root: job.root, slug, src, prefix, bytes, ext }), prompt };
}

/** Saves a picture with a video's backgrounds, under a free name after the footage. Returns its path in the workspace. */
export async function savePicture(picture: {
  root: string;
  slug: string;
  src: string;
  prefix: string;
  bytes: Uint8Array;
  ext: string;
}): Promise<string> {
  const { root, slug, src, prefix, bytes, ext } = picture;
  const name = `${prefix}-${slugify(path.parse(src).name)}.${ext}`;
  const wanted = resolveInside(root, `${MEDIA_FOLDERS.image}/backgrounds/${slugify(slug)}/${name}`);
  return toRel(root, await placeFile(wanted, (file) => fs.promises.writeFile(file, bytes)));
}
