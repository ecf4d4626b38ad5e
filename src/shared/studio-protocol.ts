/**
 * What a studio session tells a page about one video: its manifest, its compiled components and their
 * problems. The editor hands these records on to the stage as they are.
 */
import type { BackgroundEffect } from "./background.ts";
import type { VideoFormat, VideoManifest } from "./schema/browser.ts";

/** A component's path relative to the workspace, with forward slashes: "components/Title.tsx". */
export type ModuleId = string;

export interface CompiledModule {
  id: ModuleId;
  /** Names the content: the same code has the same version. Every failure has one of its own. */
  version: string;
  /** CommonJS that asks only for `ALLOWED_IMPORTS`; null when the component didn't compile. */
  code: string | null;
  error?: string;
}

/** What a component may import besides files of its workspace. The stage supplies each of them. */
export const ALLOWED_IMPORTS = [
  "react",
  "react/jsx-runtime",
  "react/jsx-dev-runtime",
  "react-dom",
  "ostrel",
  "ostrel/media",
  "ostrel/transitions",
] as const;
export type AllowedImport = (typeof ALLOWED_IMPORTS)[number];

export type DiagnosticSource = "compile" | "lint" | "manifest" | "evaluate" | "render" | "async" | "hang";

/** One problem with a video or its components. Two with the same id are the same problem. */
export interface Diagnostic {
  id: string;
  severity: "error" | "warning";
  source: DiagnosticSource;
  message: string;
  /** Relative to the workspace. */
  file?: string;
  /** Lines and columns count from 1. */
  line?: number;
  column?: number;
  lineText?: string;
  /** The component that the problem belongs to; a missing one goes by its path as video.json has it. */
  module?: string;
  clipId?: string;
  frame?: number;
  /** What the assistant is asked to do about it, where that isn't to mend a component. */
  request?: string;
}

export interface StudioProcessing {
  kind: "compiling";
  message: string;
}

/** Footage path → its background effect. */
export type FileBackgrounds = Record<string, BackgroundEffect>;

export interface StudioSnapshot {
  video: string;
  /** The last one that was valid, while the file is broken. */
  manifest: VideoManifest | null;
  manifestErrors: string[];
  /** Component path as a clip has it (relative to video.json) → module id. */
  componentMap: Record<string, ModuleId>;
  modules: CompiledModule[];
  diagnostics: Diagnostic[];
  /** Address under which the workspace's files are found, with a slash at its end. */
  assetBase: string;
  /** Rises when media files may have changed under an unchanged address. */
  assetVersion: number;
  backgrounds: FileBackgrounds;
  processing: StudioProcessing | null;
}

/** What changed since the last snapshot or update; a field that is missing stays as it was. */
export interface StudioUpdate extends Partial<Omit<StudioSnapshot, "video" | "diagnostics" | "assetBase">> {
  video: string;
  /** Always the whole list. */
  diagnostics: Diagnostic[];
  /** `modules` holds only changed ones here; these have gone. */
  removedModules?: ModuleId[];
}

/** What the Video tab saves. */
export interface StudioChanges {
  /** Clip id → its complete new props. */
  overrides?: Record<string, Record<string, unknown>>;
  /** The edited timeline, when more than props changed. */
  timeline?: VideoManifest;
  /** What was edited. Nothing is saved when the file has changed since in what the save would overwrite. */
  base?: VideoManifest;
}

export type StudioSaveResult =
  | { ok: true }
  /** `manifest` is what the file holds, when that is why nothing was saved. */
  | { ok: false; errors: string[]; manifest?: VideoManifest };

// ── Previews ────────────────────────────────────────────────────────────────────────────────────────────

/** Sampled pictures and sounds of one clip, for the timeline. */
export interface NodePreview {
  video: string;
  clipId: string;
  /** Names the content: a preview with the same key brings nothing new. */
  key: string;
  fps: number;
  durationInFrames: number;
  /** Width through height. */
  aspect: number;
  visual: "none" | "static" | "moving";
  /** `frame` counts from the clip's start; `url` is a data address. */
  frames: { frame: number; url: string }[];
  audio: AudioLayer[];
  /** Workspace paths of the footage shown. */
  videos?: string[];
  error?: string;
}

export interface AudioLayer {
  /** Workspace path of the sound or footage. */
  src: string;
  /** Counted from the clip's start. */
  startFrame: number;
  durationInFrames: number;
  loop: boolean;
  mediaStartSeconds?: number;
  mediaEndSeconds?: number;
  /** One value when it never changes, else one for every frame. */
  volume: number[];
}

/** Slug and clip id of the one-clip video in which a single component is previewed. */
export const COMPONENT_CLIP_ID = "__component";

export interface ComponentSetup {
  fps: number;
  format: VideoFormat;
  durationInFrames: number;
  props: Record<string, unknown>;
  /** The clip whose props and length these are. */
  source: { video: string; clipId: string; clipTitle: string } | null;
}

export type ComponentThumbnailResult =
  { kind: "image"; url: string } | { kind: "audio" } | { kind: "none" } | { kind: "error"; message: string };
