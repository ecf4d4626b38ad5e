import { useEffect } from "react";
import type { PresenceClip, StudioPresence } from "../../../src/shared/assistant/chat.ts";
import {
  isComponentClip,
  isSceneClip,
  listAllClips,
  type Track,
  type VideoManifest,
} from "../../../src/shared/schema/browser.ts";
import {
  trackPlacements,
  type TimelineFocus,
  type TrackPlacement,
} from "../../../src/shared/timeline/index.ts";
import { setStudioPresence } from "../../assistant/index.ts";
import type { Store } from "../../store.ts";
import type { Playback } from "../inputs.ts";

const presenceClip = (track: Track, { scene, from, durationInFrames }: TrackPlacement): PresenceClip => ({
  id: scene.id,
  title: scene.title || scene.id,
  kind: isSceneClip(scene) ? "scene" : "element",
  ...(isComponentClip(scene) && { component: scene.component }),
  trackId: track.id,
  trackTitle: track.title || track.id,
  startFrame: from,
  durationInFrames,
});

export interface StudioView extends TimelineFocus, Playback {
  manifest: VideoManifest;
  /** Of the level on show. */
  tracks: Track[];
  durationInFrames: number;
  formatId: string;
  selectedClipId: string | null;
  isSaved: boolean;
  panel: StudioPresence["panel"];
}

/** What the assistant is told about the Video tab. */
export function studioPresence(view: StudioView): StudioPresence {
  const { manifest, tracks, formatId, frame, isolatedClipId, focusStack } = view;
  const clips = tracks.flatMap((track) =>
    trackPlacements({ track }).map((placement) => presenceClip(track, placement)),
  );
  const selectedClip = clips.find(({ id }) => id === view.selectedClipId);
  const titles = new Map(listAllClips(manifest).map(({ id, title }) => [id, title]));
  const format = manifest.formats.find(({ id }) => id === formatId);
  const isUnderPlayhead = ({ startFrame, durationInFrames }: PresenceClip) =>
    frame >= startFrame && frame < startFrame + durationInFrames;

  let selectedLocalFrame: number | undefined;
  if (isolatedClipId !== null) selectedLocalFrame = selectedClip?.id === isolatedClipId ? frame : undefined;
  else if (selectedClip && isUnderPlayhead(selectedClip))
    selectedLocalFrame = frame - selectedClip.startFrame;

  return {
    format: format ? `${format.aspectRatio} ${format.width}×${format.height}` : formatId || "unknown",
    frame,
    durationInFrames: view.durationInFrames,
    fps: manifest.fps,
    playing: view.playing,
    playheadScope: isolatedClipId !== null ? "element" : focusStack.length > 0 ? "scene" : "video",
    unsaved: !view.isSaved,
    selectedClip,
    selectedLocalFrame,
    isolatedClip: clips.find(({ id }) => id === isolatedClipId),
    focus: focusStack.map((id) => ({ id, title: titles.get(id) ?? id })),
    atPlayhead: isolatedClipId === null ? clips.filter(isUnderPlayhead) : [],
    panel: view.panel,
  };
}

/** Keeps the assistant told, also at every frame that plays, which draws nothing here. */
export function useStudioPresence(playback: Store<Playback>, view: Omit<StudioView, keyof Playback>): void {
  useEffect(() => {
    const tell = () => setStudioPresence(studioPresence({ ...view, ...playback.state }));
    tell();
    return playback.subscribe(tell);
  });
  useEffect(() => () => setStudioPresence(null), []);
}
