import { errorText } from "../../../shared/base/errors.ts";
import { originalMediaPath } from "../../../shared/background.ts";
import { type Clip, isComponentClip, isSceneClip, listAllClips } from "../../../shared/schema/browser.ts";
import type { ClipPlacement } from "../../../shared/schema/placements.ts";
import type { LoadMessage, StageView } from "../../../shared/stage-protocol.ts";
import type { NodePreview } from "../../../shared/studio-protocol.ts";
import { compositeGeneration } from "../../background/index.ts";
import { joinParts, MediaSurvey, type PreparedRender } from "../../render/index.ts";
import { namedPath } from "../../workspace/index.ts";
import { showsMedia } from "./asset-version.ts";
import { audioLayer } from "./audio-layer.ts";
import { captureSmall, glance, isBlank, pictureUrl } from "./pictures.ts";
import { inPreviewWindow } from "./preview-window.ts";
import { previewKey } from "./recent.ts";

const HEIGHT = 72;
const SAMPLE_SECONDS = 0.5;
const MAX_SAMPLES = 48;

/** A clip that is ready to be drawn by itself. */
export interface PreparedClip {
  /** The folder of its workspace. */
  root: string;
  /** The same for a clip that only moves along its track. */
  key: string;
  video: PreparedRender;
  placement: ClipPlacement;
  load: LoadMessage;
}

export function prepareClip(
  root: string,
  video: PreparedRender,
  placement: ClipPlacement,
  latestAssets: number,
): PreparedClip {
  const { manifest, format, load } = video;
  const { clip, ancestors } = placement;
  const modules = usedModules(clip, load);
  const assetVersion = showsMedia(modules) ? latestAssets : 0;
  const { gapBeforeFrames: _, ...shape } = clip;
  const key = previewKey({
    video: [load.assetBase, manifest.slug],
    shape,
    ancestors: ancestors.map(({ props }) => props ?? null),
    modules: modules.map(({ id, version }) => [id, version]),
    assetVersion,
    backgrounds: [load.backgrounds ?? null, compositeGeneration()],
    format,
    fps: manifest.fps,
  });
  const alone: Partial<StageView> = isSceneClip(clip)
    ? { focusStack: [clip.id] }
    : { isolatedClipId: clip.id };
  return {
    root,
    key,
    video,
    placement,
    load: { ...load, modules, assetVersion, view: { ...load.view, ...alone } },
  };
}

function usedModules(clip: Clip, { modules, componentMap, manifest }: LoadMessage) {
  const clips = listAllClips({ ...manifest, tracks: [{ id: "", clips: [clip] }] });
  const used = new Set(clips.filter(isComponentClip).map(({ component }) => componentMap[component]));
  return modules.filter(({ id }) => used.has(id));
}

/** A clip's preview. With a `survey`, its pictures are complete but its sounds are known only in part. */
export interface DrawnClip {
  preview: NodePreview;
  survey?: MediaSurvey;
}

/** Ends the key of a preview that a complete one will follow: pages ignore a preview whose key they know. */
export const PROVISIONAL = "-provisional";

/**
 * Draws a clip at moments spread over its length, and notes what is heard, as far as that takes only a moment. A
 * failure is part of the answer.
 */
export async function drawClip({ root, key, video, placement, load }: PreparedClip): Promise<DrawnClip> {
  const { manifest, format } = video;
  const { clip, durationInFrames } = placement;
  const preview: NodePreview = {
    video: manifest.slug,
    clipId: clip.id,
    key,
    fps: manifest.fps,
    durationInFrames,
    aspect: format.width / format.height,
    visual: "none",
    frames: [],
    audio: [],
  };
  const survey = new MediaSurvey(0, showsMedia(load.modules) ? durationInFrames : 0);
  const captures: Capture[] = [];
  try {
    await inPreviewWindow(root, format, async (window) => {
      await window.load(load, { draw: false });
      if (!survey.isComplete) await survey.advance(window);
      for (const frame of sampleFrames(durationInFrames, manifest.fps)) {
        await window.drawFrame(frame);
        captures.push({ frame, picture: await captureSmall(window, format, HEIGHT) });
      }
    });
    return withMedia(root, { ...preview, ...(await toFrames(captures)) }, key, survey);
  } catch (error) {
    return { preview: { ...preview, error: errorText(error) } };
  }
}

/** Surveys a further part of a clip whose sounds aren't all known yet. */
export async function surveyFurther(
  { root, key, video, load }: PreparedClip,
  preview: NodePreview,
  survey: MediaSurvey,
): Promise<DrawnClip> {
  try {
    await inPreviewWindow(root, video.format, async (window) => {
      await window.load(load, { draw: false });
      await survey.advance(window);
    });
    return survey.isComplete ? withMedia(root, preview, key, survey) : { preview, survey };
  } catch (error) {
    return { preview: { ...preview, key, error: errorText(error) } };
  }
}

function withMedia(root: string, pictures: NodePreview, key: string, survey: MediaSurvey): DrawnClip {
  const { sounds, footage } = joinParts(survey.parts, pictures.durationInFrames);
  const layers = sounds.flatMap((sound) => audioLayer(sound) ?? []);
  const videos = footage.flatMap(({ src }) => originalMediaPath(src) ?? []);
  const preview = {
    ...pictures,
    audio: layers.map((layer) => ({ ...layer, src: namedPath(root, layer.src) })),
    videos: [...new Set(videos.map((path) => namedPath(root, path)))],
  };
  return survey.isComplete
    ? { preview: { ...preview, key } }
    : { preview: { ...preview, key: key + PROVISIONAL }, survey };
}

/** At least one every half second, as long as they don't become too many. */
export function sampleFrames(durationInFrames: number, fps: number): number[] {
  const step = Math.max(1, Math.round(fps * SAMPLE_SECONDS), Math.ceil(durationInFrames / MAX_SAMPLES));
  return Array.from({ length: Math.ceil(durationInFrames / step) }, (_, index) => index * step);
}

interface Capture {
  frame: number;
  picture: Uint8Array;
}

async function toFrames(captures: readonly Capture[]): Promise<Pick<NodePreview, "visual" | "frames">> {
  const glances = await Promise.all(captures.map(({ picture }) => glance(picture)));
  if (glances.every((pixels) => isBlank(pixels, "colour"))) return { visual: "none", frames: [] };
  // The lowest bits may differ between two drawings of the same.
  const looks = glances.map((pixels) => Buffer.from(pixels.map((level) => level >> 3)));
  const isStill = looks.every((look) => look.equals(looks[0]!));
  const shown = isStill ? [captures[Math.floor(captures.length / 2)]!] : captures;
  const urls = await Promise.all(shown.map(({ picture }) => pictureUrl(picture, HEIGHT, "jpeg")));
  return {
    visual: isStill ? "static" : "moving",
    frames: shown.map(({ frame }, index) => ({ frame, url: urls[index]! })),
  };
}
