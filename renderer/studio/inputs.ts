import type { FileBackgrounds, NodePreview } from "../../src/shared/studio-protocol.ts";
import type { Clip, SceneClip, Track } from "../../src/shared/schema/browser.ts";
import type { FilePeaks } from "../../src/shared/media/file-peaks.ts";
import type { Store } from "../store.ts";
import type { StudioEditor } from "./model/index.ts";

/** What the stage says of itself, many times a second. Only what has to move with it reads it. */
export interface Playback {
  /** Counted from the start of what is shown: the video, the scene stepped into, or the isolated clip. */
  frame: number;
  playing: boolean;
}

/**
 * A drag calls a preview on every move, always with what it amounts to since its start; `tracks` then come back as it
 * would leave them. `onDragEnd` ends it.
 */
type EditorActions = Pick<
  StudioEditor,
  "previewMove" | "previewTrim" | "previewTrimStart" | "addTrack" | "editTrack" | "deleteTrack"
>;

/** The timeline of one level of the video, as the Video tab puts it into its dock. */
export interface TimelineProps extends EditorActions {
  videoSlug: string;
  /** Every lane is minimised, whatever else is chosen for it. */
  collapsed: boolean;
  onToggleCollapsed(): void;
  /** Ids of the tracks that are minimised one by one. */
  collapsedTracks: readonly string[];
  onToggleTrackCollapsed(trackId: string): void;
  /** Of the level on show, the lowest layer first. During a drag they are as the drag would leave them. */
  tracks: Track[];
  /** The scenes stepped into, outermost first. */
  scenePath: readonly string[];
  /** Track keys: `trackKey` of the scene path and the track's id. */
  hiddenTracks: ReadonlySet<string>;
  lockedTracks: ReadonlySet<string>;
  onToggleHidden(trackKey: string): void;
  onToggleLocked(trackKey: string): void;
  fps: number;
  /** Length of what is shown. It belongs to `tracks`: both change in the same drawing. */
  durationInFrames: number;
  /** Read it with `useStore` where the playhead is drawn, and through `state` in handlers. */
  playback: Store<Playback>;
  selectedClipId: string | null;
  onSelect(clipId: string | null): void;
  problemClipIds: ReadonlySet<string>;
  /** Their component has stopped answering and is switched off. */
  disabledClipIds: ReadonlySet<string>;
  /** False while a clip is isolated. */
  editable: boolean;
  snap: boolean;
  onSeek(frame: number): void;
  /** Steps into a scene or isolates another clip; done again, it leaves. */
  onOpen(clipId: string, type: Clip["type"]): void;
  /** The clip that is isolated. */
  focusedClipId: string | null;
  /** The level above, while inside a scene. */
  context: { tracks: Track[]; clipId: string; title: string } | null;
  /** By clip id. */
  previews: ReadonlyMap<string, NodePreview>;
  /** By the sound's path in the workspace. */
  peaks: ReadonlyMap<string, FilePeaks>;
  /** Keeps what the last preview showed, as one undo step, or drops it. */
  onDragEnd(commit: boolean): void;
  /** Names the level and the isolated clip. */
  scopeKey: string;
  /** How deep that is. */
  scopeDepth: number;
  /** Where leaving an isolated clip leads to. */
  backTitle: string | null;
  onBack(): void;
}

/** The panel beside the stage, for the selected clip. */
export interface InspectorProps {
  clip: Clip | null;
  /** Counted from the start of the whole video. */
  startFrame: number;
  fps: number;
  workspaceId: string;
  slug: string;
  /** The component's file in the workspace, or as the clip names it while that isn't known; null for a scene. */
  componentPath: string | null;
  /**
   * Each takes the clip's id, because an edit may come from a field that still belongs to the clip selected
   * before.
   */
  onRename(clipId: string, title: string): void;
  onDuration(clipId: string, durationInFrames: number): void;
  /**
   * Changes the clip's whole props, from what they are by then; returns false when the clip is gone. Quick changes in
   * a row are one undo step, unless `coalesce` is false.
   */
  onProps(
    clipId: string,
    change: (props: Record<string, unknown>) => Record<string, unknown>,
    options?: { coalesce: boolean },
  ): boolean;
  /**
   * For whoever waits for quiet before handing on an edit: `commit` is called before an undo, and before the tab,
   * the video or the page goes away. Returns a function that ends that.
   */
  onSettle(commit: () => void): () => void;
  isolated: boolean;
  onIsolate(): void;
  onDuplicate(): void;
  onDelete(): void;
  /** The clip has sounds of its own. */
  hasAudio: boolean;
  /** Workspace paths of the footage that the clip plays. */
  footage: readonly string[];
  /** The scenes around the clip, outermost first: it inherits their audio dials and background. */
  ancestors: readonly SceneClip[];
  /** Backgrounds set for whole files, by footage path. */
  fileBackgrounds: FileBackgrounds;
}
