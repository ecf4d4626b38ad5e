import type { VideoFormat } from "../schema/manifest.ts";

/** A video as lists show it. When its manifest can't be read, `error` says why and the rest is a fallback. */
export interface VideoSummary {
  /** Name of the video's folder. */
  slug: string;
  manifestPath: string;
  /** When `video.json` last changed. */
  updatedAt: string;
  description: string;
  title: string;
  fps: number;
  durationInFrames: number;
  /** The first one is the primary one. */
  formats: VideoFormat[];
  /** Clips at every depth. */
  clipCount: number;
  trackCount: number;
  error?: string;
}

/** A video with the clips that lie on its own tracks. */
export interface VideoDetail extends VideoSummary {
  uiState?: VideoUIState;
  tracks: VideoTrack[];
}

export interface VideoTrack {
  id: string;
  title?: string;
  clips: VideoClip[];
}

export interface VideoClip {
  id: string;
  title: string;
  type: "component" | "scene";
  /** The component's file in the workspace; a scene has none. */
  component?: string;
  startFrame: number;
  durationInFrames: number;
  props?: Record<string, unknown>;
  trackId: string;
  trackTitle?: string;
}

/** How the editor last showed a video. Kept in `video.json`, beside the manifest's own keys. */
export interface VideoUIState {
  timelineDensity?: "compact" | "expanded";
  collapsedTracks?: string[];
  /** Track keys: the ids of the enclosing scenes and the track's own, joined by "/". */
  hiddenTracks?: string[];
  lockedTracks?: string[];
  snapEnabled?: boolean;
  /** Pixels. */
  dockHeight?: number;
}

export interface CreateVideoInput {
  title: string;
  description: string;
  formats?: VideoFormat[];
}

export interface VideoSettingsPatch {
  title?: string;
  description?: string;
  formats?: VideoFormat[];
  fps?: number;
}

/** Where a video's documents are, relative to the workspace. */
export const videoPaths = (slug: string) => ({
  manifest: `videos/${slug}/video.json`,
  brief: `videos/${slug}/brief.md`,
  script: `videos/${slug}/script.json`,
  storyboard: `videos/${slug}/storyboard.json`,
});

/** The answer to saving a brief, a script or a storyboard. */
export interface SaveResult<Document> {
  /** False when the file no longer held the content that the save started from. */
  written: boolean;
  /** The file as it reads now. */
  stored: Document;
}
