import path from "node:path";
import { plural } from "../../../shared/base/plural.ts";
import {
  resolveVideoSettings,
  snapDuration,
  type VideoModel,
  type VideoResolution,
  type VideoSettings,
} from "../../../shared/media/video-models.ts";
import { extensionOf } from "../../../shared/workspace/files.ts";
import {
  findMedia,
  type MediaItem,
  type Scene,
  type Storyboard,
} from "../../../shared/workspace/storyboard.ts";

/** Says why a clip can't be made as it is set up, in a sentence for the user. */
export class VideoPlanError extends Error {}

export interface VideoInput {
  /** A picture or clip as it is, or a frame taken from a clip. */
  kind: "image" | "video" | "last-frame" | "frame-at";
  /** Workspace path; begins with `PENDING` for a linked clip that has no file yet. */
  path: string;
  /** Its name in warnings and errors. */
  label: string;
  /** The fraction of the clip's length, for "frame-at". */
  at?: number;
}

export const PENDING = "(pending:";

export interface VideoPlan {
  model: VideoModel;
  resolution: VideoResolution;
  mode: "text" | "frame" | "reference" | "motion";
  /** Seconds; one of the model's lengths. */
  duration: number;
  references: VideoInput[];
  firstFrame?: VideoInput;
  lastFrame?: VideoInput;
  motion?: { character: VideoInput; video: VideoInput };
  /** Paragraphs to add to the prompt. */
  promptNotes: string[];
  /** A label for each input that is used. */
  inputs: string[];
  /** What was asked for and is not used, and why. */
  warnings: string[];
}

export interface PlanContext {
  board: Storyboard;
  assetId: string;
  exists: (path: string) => boolean;
  wantedSeconds: number;
  /** The length of the item's motion clip, where known. */
  motionSeconds: number | null;
  /** Whether the service hosts inputs. */
  hosting: boolean;
}

/** What an item asks for, with its links and files looked up. */
interface Wishes extends PlanContext {
  settings: VideoSettings;
  scene: Scene | null;
  sceneFrame: VideoInput | undefined;
  chosen: VideoInput[];
  continued: MediaItem | undefined;
  matched: MediaItem | undefined;
  /** The model takes pictures only by URL, and there is nowhere to put them. */
  imagesNeedHosting: boolean;
}

/** Decides how a generated-video item is made, from its settings and from what its model can take. */
export function planVideo(context: PlanContext): VideoPlan {
  const { board, assetId, exists, hosting } = context;
  const { asset, scene = null } = findMedia(board, assetId) ?? {};
  if (asset?.kind !== "generated-video")
    throw new VideoPlanError("That AI video item is not on the storyboard.");
  const settings = asset.video ?? {};
  const { model, resolution } = resolveVideoSettings(asset, board);
  if (settings.model && settings.model !== model.id) {
    throw new VideoPlanError(
      `"${settings.model}" isn't a video model Ostrel offers. Choose one on the Media tab.`,
    );
  }
  const wishes: Wishes = {
    ...context,
    settings,
    scene,
    continued: linkedClip(context, settings.continuesFrom, "continuing from"),
    matched: linkedClip(context, settings.similarTo, "matching"),
    chosen: (settings.references ?? []).map((file) => chosenReference(file, exists)),
    sceneFrame:
      scene?.image && exists(scene.image)
        ? { kind: "image", path: scene.image, label: "storyboard frame" }
        : undefined,
    imagesNeedHosting: model.caps.images === "url" && !hosting,
  };
  const duration = snapDuration(model, settings.duration ?? context.wantedSeconds);
  const plan: VideoPlan = {
    model,
    resolution,
    mode: "text",
    duration,
    references: [],
    promptNotes: [],
    inputs: [],
    warnings: [],
  };

  const hasReferences = wishes.chosen.length > 0 || wishes.matched !== undefined;
  if (model.caps.motion) planMotion(plan, wishes);
  else if (model.group === "reference" || (model.caps.imageRefs > 0 && hasReferences && !wishes.continued))
    planReferences(plan, wishes);
  else planFrames(plan, wishes);
  return plan;
}

function linkedClip(
  { board, assetId }: PlanContext,
  id: string | undefined,
  role: string,
): MediaItem | undefined {
  if (!id) return undefined;
  if (id === assetId) throw new VideoPlanError(`A clip can't be ${role} itself.`);
  const clip = findMedia(board, id)?.asset;
  if (clip?.kind !== "generated-video")
    throw new VideoPlanError(`The clip this one is ${role} is no longer on the storyboard.`);
  return clip;
}

function chosenReference(file: string, exists: PlanContext["exists"]): VideoInput {
  const kind = inputKind(file);
  if (!kind) throw new VideoPlanError(`${nameOf(file)} isn't an image or video, so it can't be a reference.`);
  if (!exists(file)) throw new VideoPlanError(`The reference ${file} is missing from the workspace.`);
  return { kind, path: file, label: nameOf(file) };
}

const LIVE_SERVICE = "It works with the live Ostrel service.";

function planMotion(plan: VideoPlan, wishes: Wishes): void {
  const { model } = plan;
  const { motionVideo } = wishes.settings;
  if (!motionVideo)
    throw new VideoPlanError(
      `${model.name} copies movement from a clip. Choose a motion video for this item.`,
    );
  if (inputKind(motionVideo) !== "video" || !wishes.exists(motionVideo)) {
    throw new VideoPlanError(`The motion video ${motionVideo} is missing or isn't a video.`);
  }
  if (!wishes.hosting)
    throw new VideoPlanError(`${model.name} needs hosted storage for the motion clip. ${LIVE_SERVICE}`);
  const character = wishes.chosen.find(({ kind }) => kind === "image") ?? wishes.sceneFrame;
  if (!character) {
    throw new VideoPlanError(
      `${model.name} needs a character image. Add one as a reference, or give the scene a storyboard frame.`,
    );
  }
  plan.mode = "motion";
  plan.motion = { character, video: { kind: "video", path: motionVideo, label: nameOf(motionVideo) } };
  if (wishes.motionSeconds) plan.duration = snapDuration(model, Math.ceil(wishes.motionSeconds));
  plan.inputs.push(`character: ${character.label}`, `motion: ${nameOf(motionVideo)}`);
  if (wishes.continued || wishes.matched)
    plan.warnings.push(`${model.name} follows the motion clip, so the linked clip wasn't used.`);
}

function planReferences(plan: VideoPlan, wishes: Wishes): void {
  const { name, caps } = plan.model;
  const { matched, hosting } = wishes;
  const wanted = [
    ...wishes.chosen,
    ...(matched ? matchingReferences(matched, caps.videoRefs > 0 && hosting) : []),
  ];
  if (wanted.length === 0) {
    throw new VideoPlanError(
      `${name} keeps a character or product consistent. Add at least one reference image or clip.`,
    );
  }
  const clips = wanted.filter(({ kind }) => kind === "video");
  const stills = wanted.filter(({ kind }) => kind !== "video");
  if (clips.length > 0 && !hosting) {
    throw new VideoPlanError("Reference clips need hosted storage. They work with the live Ostrel service.");
  }
  if (clips.length > 0 && caps.videoRefs === 0) {
    plan.warnings.push(
      `${name} takes reference images only, so ${labelsOf(clips)} ${wasOrWere(clips.length)} left out.`,
    );
  }
  if (stills.length > 0 && wishes.imagesNeedHosting) {
    throw new VideoPlanError(`${name} needs hosted storage for reference images. ${LIVE_SERVICE}`);
  }

  const allowed = new Set([...stills.slice(0, caps.imageRefs), ...clips.slice(0, caps.videoRefs)]);
  const kept = wanted.filter((input) => allowed.has(input)).slice(0, caps.totalRefs);
  const leftOut = (caps.videoRefs > 0 ? wanted : stills).length - kept.length;
  if (leftOut > 0)
    plan.warnings.push(
      `${name} takes up to ${plural(kept.length, "reference")}, so ${leftOut} ${wasOrWere(leftOut)} left out.`,
    );
  plan.mode = "reference";
  plan.references = kept;
  plan.inputs = kept.map(({ label }) => `reference: ${label}`);
  plan.promptNotes.push(
    caps.refSyntax === "character"
      ? kept.map(({ label }, index) => `character${index + 1} is ${label}.`).join(" ")
      : "Keep the people and products in the reference images exactly as they look.",
  );
  if (matched) plan.promptNotes.push("Match the look, palette and lighting of the reference stills.");
}

function matchingReferences(clip: MediaItem, asClip: boolean): VideoInput[] {
  const title = clip.title || "earlier clip";
  if (asClip) return [{ kind: "video", path: fileOf(clip), label: title }];
  return [0.2, 0.5, 0.8].map((at) => ({
    kind: "frame-at",
    path: fileOf(clip),
    label: `still from ${title}`,
    at,
  }));
}

function planFrames(plan: VideoPlan, wishes: Wishes): void {
  const { name, caps } = plan.model;
  const { chosen, continued, matched } = wishes;
  if (chosen.length > 0) {
    plan.warnings.push(
      `${name} doesn't take references, so ${labelsOf(chosen)} ${wasOrWere(chosen.length)} left out.`,
    );
  }
  if (matched) {
    plan.promptNotes.push(
      `Match the look of an earlier clip: ${matched.detail.split("\n")[0]!.trim() || matched.title}.`,
    );
    plan.warnings.push(
      `${name} can't take the matching clip as a reference here, so only its description was used.`,
    );
  }

  const start: VideoInput | undefined = continued
    ? {
        kind: "last-frame",
        path: fileOf(continued),
        label: `last frame of ${continued.title || "the previous clip"}`,
      }
    : wishes.sceneFrame;
  if (start && !caps.firstFrame) {
    plan.warnings.push(`${name} works from the description only, so ${start.label} wasn't used.`);
  } else if (start && wishes.imagesNeedHosting) {
    plan.warnings.push(
      `${start.label} wasn't used: ${name} takes images by URL, which needs the live Ostrel service.`,
    );
  } else if (start) {
    plan.mode = "frame";
    plan.firstFrame = start;
    plan.inputs.push(`start: ${start.label}`);
    if (continued) {
      plan.promptNotes.push(
        "This continues directly from the previous shot: keep the camera, lighting and subject placement, and carry the motion on.",
      );
    }
  }
  if (wishes.settings.endOnNextFrame) planEndFrame(plan, wishes);
}

function planEndFrame(plan: VideoPlan, { board, scene, exists }: Wishes): void {
  const next = scene && board.scenes[board.scenes.indexOf(scene) + 1]?.image;
  if (!plan.model.caps.lastFrame) plan.warnings.push(`${plan.model.name} can't land on an end frame.`);
  else if (!next || !exists(next))
    plan.warnings.push("There's no next scene with a storyboard frame to end on.");
  else if (plan.mode !== "frame")
    plan.warnings.push("An end frame needs a start frame too, so it wasn't used.");
  else {
    plan.lastFrame = { kind: "image", path: next, label: "next scene's frame" };
    plan.inputs.push("end: next scene's frame");
    plan.promptNotes.push("End on the composition of the final frame provided.");
  }
}

function inputKind(file: string): "image" | "video" | null {
  if ([".png", ".jpg", ".jpeg", ".webp", ".bmp"].includes(extensionOf(file))) return "image";
  return [".mp4", ".mov", ".webm", ".m4v"].includes(extensionOf(file)) ? "video" : null;
}

const nameOf = (file: string): string => path.parse(file).name;
const fileOf = (clip: MediaItem): string => clip.path ?? `${PENDING}${clip.id})`;
const labelsOf = (inputs: readonly VideoInput[]): string => inputs.map(({ label }) => label).join(", ");
const wasOrWere = (count: number): string => (count === 1 ? "was" : "were");
