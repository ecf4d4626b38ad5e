import type { VideoUIState } from "../../../src/shared/workspace/videos.ts";
import { api } from "../../api.ts";
import { recallText, rememberText } from "../../local-storage.ts";
import { Store } from "../../store.ts";
import { DOCK_DEFAULT_HEIGHT } from "./dock/dock-height.ts";

const DOCK_HEIGHT_KEY = "storyboard-preview-dock-height";

export interface VideoLayoutState {
  /** Every lane is minimised, whatever else is chosen for it. */
  collapsed: boolean;
  /** Ids of the tracks that are minimised one by one. */
  collapsedTracks: readonly string[];
  hiddenTracks: ReadonlySet<string>;
  lockedTracks: ReadonlySet<string>;
  snap: boolean;
  /** As it was wanted; a small window shows less. */
  dockHeight: number;
}

/** How a video's screen is laid out. It is kept with the video; a new video starts with the last dock height. */
export class VideoLayout extends Store<VideoLayoutState> {
  readonly #slug: string;

  constructor(slug: string) {
    const stored = parseInt(recallText(DOCK_HEIGHT_KEY) ?? "", 10);
    super({
      collapsed: false,
      collapsedTracks: [],
      hiddenTracks: new Set(),
      lockedTracks: new Set(),
      snap: true,
      dockHeight: Number.isFinite(stored) ? stored : DOCK_DEFAULT_HEIGHT,
    });
    this.#slug = slug;
  }

  /** Without an answer everything stays as it is at first. */
  async load(): Promise<void> {
    const [{ uiState = {} }, settings] = await Promise.all([
      api.videos.get(this.#slug),
      api.app.getSettings(),
    ]);
    const { timelineDensity, collapsedTracks, hiddenTracks, lockedTracks, snapEnabled, dockHeight } = uiState;
    this.set({
      collapsed: timelineDensity ? timelineDensity === "compact" : settings.compactTimelines,
      collapsedTracks: collapsedTracks ?? [],
      hiddenTracks: new Set(hiddenTracks),
      lockedTracks: new Set(lockedTracks),
      snap: snapEnabled ?? this.state.snap,
      dockHeight: dockHeight ?? this.state.dockHeight,
    });
  }

  readonly toggleCollapsed = (): void => {
    const collapsed = !this.state.collapsed;
    this.set({ ...this.state, collapsed });
    this.#keep({ timelineDensity: collapsed ? "compact" : "expanded" });
  };

  readonly toggleTrackCollapsed = (trackId: string): void => {
    const collapsedTracks = [...new Set(this.state.collapsedTracks).symmetricDifference(new Set([trackId]))];
    this.set({ ...this.state, collapsedTracks });
    this.#keep({ collapsedTracks });
  };

  readonly toggleHidden = (trackKey: string): void => {
    const hiddenTracks = this.state.hiddenTracks.symmetricDifference(new Set([trackKey]));
    this.set({ ...this.state, hiddenTracks });
    this.#keep({ hiddenTracks: [...hiddenTracks] });
  };

  readonly toggleLocked = (trackKey: string): void => {
    const lockedTracks = this.state.lockedTracks.symmetricDifference(new Set([trackKey]));
    this.set({ ...this.state, lockedTracks });
    this.#keep({ lockedTracks: [...lockedTracks] });
  };

  readonly toggleSnap = (): void => {
    const snap = !this.state.snap;
    this.set({ ...this.state, snap });
    this.#keep({ snapEnabled: snap });
  };

  /** `done` is false while the divider still moves. */
  resizeDock(height: number, done: boolean): void {
    this.set({ ...this.state, dockHeight: height });
    if (!done) return;
    const dockHeight = Math.round(height);
    rememberText(DOCK_HEIGHT_KEY, String(dockHeight));
    this.#keep({ dockHeight });
  }

  #keep(state: VideoUIState): void {
    api.videos.updateUIState(this.#slug, state).catch(() => {});
  }
}
