/** A size that a video is drawn in. */
export interface VideoFormat {
  id: string;
  /** As "16:9". */
  aspectRatio: string;
  /** Pixels. */
  width: number;
  height: number;
}

/** A video's timeline, as its `video.json` holds it. */
export interface VideoManifest {
  schemaVersion: 4;
  /** Name of the video's folder. */
  slug: string;
  title: string;
  /** Frames a second; fractions are allowed. */
  fps: number;
  /** At least one; the first is the primary one. */
  formats: VideoFormat[];
  /** Folder that media paths in props count from, itself relative to the folder of `video.json`. */
  assetsRoot: string;
  /** Layers of the picture, the lowest first. */
  tracks: Track[];
}

/**
 * Clips of a track lie end to end: a clip has no start of its own, only the gap before it. So clips of one
 * track never overlap.
 */
export interface Track {
  id: string;
  title?: string;
  /** A note on the lane. */
  description?: string;
  clips: Clip[];
}

interface ClipBase {
  /** Unique in the whole video, nested scenes included. */
  id: string;
  title: string;
  /** What the component gets. `_audio` and `_background` are the app's own. */
  props?: Record<string, unknown>;
  durationInFrames: number;
  /** Empty frames between the clip before, or the track's start, and this one. */
  gapBeforeFrames?: number;
}

export interface ComponentClip extends ClipBase {
  type: "component";
  /** The component's file, relative to the folder of `video.json`. */
  component: string;
}

/** A timeline of its own, whose frame 0 is the clip's first frame. */
export interface SceneClip extends ClipBase {
  type: "scene";
  tracks: Track[];
}

export type Clip = ComponentClip | SceneClip;

export const isComponentClip = (clip: Clip): clip is ComponentClip => clip.type === "component";
export const isSceneClip = (clip: Clip): clip is SceneClip => clip.type === "scene";
