import type { ModelTier } from "../app/settings.ts";
import { fieldsOf } from "../base/objects.ts";

/** The outside models that make AI video clips, and how a clip chooses one. */
export interface VideoModel {
  /** Stored with the clips that use it. */
  id: string;
  name: string;
  /** What the gateway calls it. */
  gatewayId: string;
  group: VideoModelGroup;
  summary: string;
  highlights: readonly [string, string, string];
  /** Ratings from 1 to 5. */
  speed: number;
  quality: number;
  cost: number;
  /** Lowest first. */
  resolutions: readonly VideoResolution[];
  defaultResolution: string;
  /** The lengths that it makes, in seconds, ascending. */
  durations: readonly number[];
  caps: VideoModelCaps;
  /** A model that isn't is never offered, listed or used. */
  available: boolean;
}

export type VideoModelGroup = "general" | "reference" | "motion";

export interface VideoResolution {
  id: string;
  /** Pixels of the short side. */
  height: number;
  /** The mode that motion models take in place of a size. */
  klingMode?: "std" | "pro";
}

/** What a model can be given besides the description. */
export interface VideoModelCaps {
  firstFrame: boolean;
  lastFrame: boolean;
  imageRefs: number;
  videoRefs: number;
  /** References of both kinds together. */
  totalRefs: number;
  /** "character": the description must name references character1, character2 and so on. */
  refSyntax: "none" | "character";
  /** Copies the movement of a clip onto a character image. */
  motion: boolean;
  /** "url": every input must be a hosted file; else pictures may travel in the request. */
  images: "inline" | "url";
}

/** How one AI clip is to be made. What is absent follows the video's defaults, or the scene. */
export interface VideoSettings {
  model?: string;
  resolution?: string;
  /** Wanted seconds; the model makes the nearest length it can. */
  duration?: number;
  /** Workspace paths of pictures or clips. A motion model takes the first picture as its character. */
  references?: string[];
  /** Workspace path of the clip whose movement is copied. */
  motionVideo?: string;
  /** Media item whose last frame this clip starts on. */
  continuesFrom?: string;
  /** Media item whose look this clip matches. */
  similarTo?: string;
  /** The clip ends on the next scene's storyboard frame. */
  endOnNextFrame?: true;
}

export interface VideoDefaults {
  model: string;
  resolution?: string;
}

const NO_INPUTS: VideoModelCaps = {
  firstFrame: false,
  lastFrame: false,
  imageRefs: 0,
  videoRefs: 0,
  totalRefs: 0,
  refSyntax: "none",
  motion: false,
  images: "inline",
};

const everySecond = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);

const resolution = (id: string, height = Number.parseInt(id)): VideoResolution => ({ id, height });
const MOTION_RESOLUTIONS: readonly VideoResolution[] = [
  { id: "720p", height: 720, klingMode: "std" },
  { id: "1080p", height: 1080, klingMode: "pro" },
];

export const VIDEO_MODELS: readonly VideoModel[] = [
  {
    id: "minimax-h3-max",
    name: "MiniMax H3 Max",
    gatewayId: "minimax/minimax-h3-max",
    group: "general",
    summary: "Top-rated quality at a low price, and the fastest to render. Right for most clips.",
    highlights: [
      "Animates the storyboard frame, or runs on from the clip before",
      "Can land on the next scene's frame",
      "Up to 768p, 5–15 seconds",
    ],
    speed: 5,
    quality: 4,
    cost: 2,
    resolutions: [resolution("480p"), resolution("768p")],
    defaultResolution: "768p",
    durations: everySecond(5, 15),
    caps: { ...NO_INPUTS, firstFrame: true, lastFrame: true, images: "url" },
    available: true,
  },
  {
    id: "minimax-h3",
    name: "MiniMax H3",
    gatewayId: "minimax/minimax-h3",
    group: "general",
    summary: "Sharper 2K detail from the same family, for clips that fill the screen.",
    highlights: [
      "2K output for full-screen shots",
      "Start and end frames, or up to 9 reference images",
      "4–15 seconds",
    ],
    speed: 3,
    quality: 5,
    cost: 3,
    resolutions: [resolution("768p"), resolution("2k", 1440)],
    defaultResolution: "2k",
    durations: everySecond(4, 15),
    caps: {
      ...NO_INPUTS,
      firstFrame: true,
      lastFrame: true,
      imageRefs: 9,
      videoRefs: 3,
      totalRefs: 9,
      images: "url",
    },
    available: true,
  },
  {
    id: "wan-3.0",
    name: "Wan 3.0",
    gatewayId: "alibaba/wan-v3.0-video",
    group: "general",
    summary: "Full HD and long takes up to 30 seconds. Costs more at 1080p.",
    highlights: [
      "1080p when sharpness matters",
      "Start and end frames, or image and clip references",
      "2–30 seconds",
    ],
    speed: 3,
    quality: 4,
    cost: 4,
    resolutions: [resolution("480p"), resolution("720p"), resolution("1080p")],
    defaultResolution: "1080p",
    durations: everySecond(2, 30),
    caps: {
      ...NO_INPUTS,
      firstFrame: true,
      lastFrame: true,
      imageRefs: 5,
      videoRefs: 3,
      totalRefs: 5,
      refSyntax: "character",
    },
    available: true,
  },
  {
    id: "veo-3.1-lite",
    name: "Veo 3.1 Lite",
    gatewayId: "google/veo-3.1-lite-generate-001",
    group: "general",
    summary: "The cheapest drafts, from a description only.",
    highlights: [
      "Cheapest per second",
      "Quick drafts and backgrounds",
      "Text only: it doesn't use the storyboard frame",
    ],
    speed: 4,
    quality: 2,
    cost: 1,
    resolutions: [resolution("720p"), resolution("1080p")],
    defaultResolution: "720p",
    durations: [4, 6, 8],
    caps: NO_INPUTS,
    available: true,
  },
  {
    id: "flux-3-video",
    name: "FLUX 3 Video",
    gatewayId: "bfl/flux-3-video",
    group: "general",
    summary: "Black Forest Labs' video model.",
    highlights: ["Start and end frames", "5–20 seconds", "Not ready on the gateway yet"],
    speed: 3,
    quality: 4,
    cost: 3,
    resolutions: [resolution("1080p")],
    defaultResolution: "1080p",
    durations: everySecond(5, 20),
    caps: { ...NO_INPUTS, firstFrame: true, lastFrame: true },
    available: false,
  },
  {
    id: "wan-2.6-reference-flash",
    name: "Wan 2.6 Reference Flash",
    gatewayId: "alibaba/wan-v2.6-r2v-flash",
    group: "reference",
    summary: "The same character or product across clips, quickly and cheaply.",
    highlights: [
      "Up to 5 reference images or clips",
      "Name them character1, character2… in the description",
      "2–10 seconds",
    ],
    speed: 4,
    quality: 3,
    cost: 2,
    resolutions: [resolution("720p"), resolution("1080p")],
    defaultResolution: "720p",
    durations: everySecond(2, 10),
    caps: {
      ...NO_INPUTS,
      imageRefs: 5,
      videoRefs: 3,
      totalRefs: 5,
      refSyntax: "character",
      images: "url",
    },
    available: true,
  },
  {
    id: "wan-2.7-reference",
    name: "Wan 2.7 Reference",
    gatewayId: "alibaba/wan-v2.7-r2v",
    group: "reference",
    summary: "Closer likeness and steadier detail when consistency matters most.",
    highlights: ["Up to 5 reference images or clips", "Better likeness than Flash", "2–10 seconds"],
    speed: 3,
    quality: 4,
    cost: 3,
    resolutions: [resolution("720p"), resolution("1080p")],
    defaultResolution: "1080p",
    durations: everySecond(2, 10),
    caps: { ...NO_INPUTS, imageRefs: 5, videoRefs: 3, totalRefs: 5, refSyntax: "character" },
    available: true,
  },
  {
    id: "kling-2.6-motion",
    name: "Kling 2.6 Motion",
    gatewayId: "klingai/kling-v2.6-motion-control",
    group: "motion",
    summary: "Copies the movement in a reference clip onto your character.",
    highlights: [
      "A character image plus a 3–30 second motion clip",
      "Gestures, dances and walk cycles",
      "Output matches the motion clip's length",
    ],
    speed: 3,
    quality: 3,
    cost: 2,
    resolutions: MOTION_RESOLUTIONS,
    defaultResolution: "720p",
    durations: everySecond(3, 30),
    caps: { ...NO_INPUTS, motion: true },
    available: true,
  },
  {
    id: "kling-3.0-motion",
    name: "Kling 3.0 Motion",
    gatewayId: "klingai/kling-v3.0-motion-control",
    group: "motion",
    summary: "The most faithful motion transfer, with steadier hands and faces.",
    highlights: [
      "A character image plus a 3–30 second motion clip",
      "Best for close-ups and detailed movement",
      "Output matches the motion clip's length",
    ],
    speed: 2,
    quality: 5,
    cost: 4,
    resolutions: MOTION_RESOLUTIONS,
    defaultResolution: "1080p",
    durations: everySecond(3, 30),
    caps: { ...NO_INPUTS, motion: true },
    available: true,
  },
];

/** The groups in the order in which the model picker shows them. */
export const VIDEO_MODEL_GROUPS: readonly { id: VideoModelGroup; label: string; summary: string }[] = [
  { id: "general", label: "General", summary: "Animate a storyboard frame or a description." },
  {
    id: "reference",
    label: "Reference",
    summary: "Keep a character or product consistent from reference images or clips.",
  },
  { id: "motion", label: "Motion", summary: "Copy the movement in a reference clip onto a character." },
];

export const DEFAULT_VIDEO_MODEL = "minimax-h3-max";

/** Older clips name a tier in place of a model. */
const LEGACY_TIERS: Readonly<Record<ModelTier, string>> = {
  fast: "veo-3.1-lite",
  quality: "minimax-h3-max",
  ultimate: "minimax-h3",
};

export const availableVideoModels = () => VIDEO_MODELS.filter((model) => model.available);

export const videoModel = (id: string | undefined): VideoModel | null =>
  availableVideoModels().find((model) => model.id === id) ?? null;

/** The model's resolution of that id, else its default one. */
export function videoResolution(model: VideoModel, id?: string): VideoResolution {
  const named = (wanted?: string) => model.resolutions.find((resolution) => resolution.id === wanted);
  return named(id) ?? named(model.defaultResolution)!;
}

/** The shortest length that holds the wanted seconds, else the longest that the model makes. */
export function snapDuration(model: VideoModel, seconds: number): number {
  const wanted = Math.max(1, Math.round(seconds));
  return model.durations.find((duration) => duration >= wanted) ?? model.durations.at(-1)!;
}

/** Pixels of a clip, at 16:9 with even sides. */
export function frameDimensions(resolution: VideoResolution, portrait: boolean) {
  const short = resolution.height;
  const long = Math.round((short * 16) / 9 / 2) * 2;
  return portrait ? { width: short, height: long } : { width: long, height: short };
}

/** What a clip is made with: its own choice, else the video's, else the app's. */
export function resolveVideoSettings(
  item: { video?: VideoSettings; tier?: ModelTier },
  board: { videoDefaults?: VideoDefaults },
): { model: VideoModel; resolution: VideoResolution } {
  const defaults = board.videoDefaults;
  const videosModel = videoModel(defaults?.model);
  const model =
    videoModel(item.video?.model) ??
    videoModel(item.tier && LEGACY_TIERS[item.tier]) ??
    videosModel ??
    videoModel(DEFAULT_VIDEO_MODEL)!;
  // The video's resolution was chosen for the video's model; another model has its own.
  const inherited = model === videosModel ? defaults?.resolution : undefined;
  return { model, resolution: videoResolution(model, item.video?.resolution ?? inherited) };
}

const trimmed = (value: unknown) => (typeof value === "string" && value.trim()) || undefined;

/** Settings from anything that was stored or received; nothing when no field holds a value. */
export function normaliseVideoSettings(value: unknown): VideoSettings | undefined {
  const stored = fieldsOf(value);
  const { duration, references } = stored;
  const paths = Array.isArray(references) ? references.flatMap((path) => trimmed(path) ?? []) : [];
  const settings: VideoSettings = {
    model: trimmed(stored.model),
    resolution: trimmed(stored.resolution),
    duration: typeof duration === "number" && duration > 0 ? duration : undefined,
    references: paths.length > 0 ? paths : undefined,
    motionVideo: trimmed(stored.motionVideo),
    continuesFrom: trimmed(stored.continuesFrom),
    similarTo: trimmed(stored.similarTo),
    endOnNextFrame: stored.endOnNextFrame === true ? true : undefined,
  };
  const given = Object.entries(settings).filter(([, setting]) => setting !== undefined);
  return given.length > 0 ? Object.fromEntries(given) : undefined;
}

export function normaliseVideoDefaults(value: unknown): VideoDefaults | undefined {
  const { model, resolution } = normaliseVideoSettings(value) ?? {};
  return model ? { model, ...(resolution && { resolution }) } : undefined;
}

/** The models as a Markdown table, for guides. */
export function videoModelTable(): string {
  const rows = availableVideoModels().map((model) => [
    `\`${model.id}\`${model.id === DEFAULT_VIDEO_MODEL ? " (default)" : ""}`,
    model.name,
    model.group,
    model.resolutions.map(({ id }) => (id === model.defaultResolution ? `**${id}**` : id)).join(", "),
    describeDurations(model.durations),
    describeInputs(model.caps),
  ]);
  const header = ["id", "Model", "Group", "Resolution (usual one in bold)", "Length", "Inputs"];
  const line = (cells: string[]) => `| ${cells.join(" | ")} |`;
  return [line(header), "|---|---|---|---|---|---|", ...rows.map(line)].join("\n");
}

const describeDurations = (durations: readonly number[]) =>
  durations.length > 3 ? `${durations[0]}–${durations.at(-1)}s` : `${durations.join("/")}s`;

function describeInputs(caps: VideoModelCaps): string {
  if (caps.motion) return "character image + motion clip";
  const parts: string[] = [];
  if (caps.firstFrame) parts.push(caps.lastFrame ? "start + end frame" : "start frame");
  if (caps.imageRefs > 0) {
    const kinds = caps.videoRefs > 0 ? "images or clips" : "images";
    const naming = caps.refSyntax === "character" ? ", named character1…" : "";
    parts.push(`≤${caps.totalRefs} refs (${kinds}${naming})`);
  }
  return parts.join("; ") || "text only";
}
