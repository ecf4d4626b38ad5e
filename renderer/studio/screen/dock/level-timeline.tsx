import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import { timelineZoomMemoryKey } from "../../../../src/shared/timeline/index.ts";
import { useStore } from "../../../store.ts";
import { usePeaks } from "../../stage/session/index.ts";
import { Timeline } from "../../timeline/index.ts";
import type { Level } from "../level.ts";
import type { VideoProblems } from "../problems.ts";
import type { StudioScreen } from "../studio-screen.ts";

interface LevelTimelineProps {
  screen: StudioScreen;
  level: Level;
  previews: ReadonlyMap<string, NodePreview>;
  problems: VideoProblems;
}

/** The timeline of the part of the video that is on show. */
export function LevelTimeline({ screen, level, previews, problems }: LevelTimelineProps) {
  const { editor, focus, layout, stage, session } = screen;
  const { focusStack, isolatedClipId, selectedClipId } = useStore(focus);
  const { collapsed, collapsedTracks, hiddenTracks, lockedTracks, snap } = useStore(layout);
  const isIsolated = isolatedClipId !== null;
  return (
    <Timeline
      videoSlug={session.slug}
      collapsed={collapsed}
      onToggleCollapsed={layout.toggleCollapsed}
      collapsedTracks={collapsedTracks}
      onToggleTrackCollapsed={layout.toggleTrackCollapsed}
      tracks={level.tracks}
      scenePath={focusStack}
      hiddenTracks={hiddenTracks}
      lockedTracks={lockedTracks}
      onToggleHidden={layout.toggleHidden}
      onToggleLocked={layout.toggleLocked}
      fps={editor.state.manifest.fps}
      durationInFrames={level.durationInFrames}
      playback={stage.playback}
      selectedClipId={selectedClipId}
      onSelect={focus.select}
      problemClipIds={problems.problemClipIds}
      disabledClipIds={problems.disabledClipIds}
      editable={!isIsolated}
      snap={snap}
      onSeek={stage.playback.seek}
      onOpen={screen.open}
      focusedClipId={isolatedClipId}
      context={level.outer}
      previewMove={editor.previewMove}
      previewTrim={editor.previewTrim}
      previewTrimStart={editor.previewTrimStart}
      onDragEnd={editor.endDrag}
      addTrack={screen.addTrack}
      editTrack={editor.editTrack}
      deleteTrack={editor.deleteTrack}
      previews={previews}
      peaks={usePeaks(previews)}
      scopeKey={timelineZoomMemoryKey({ focusStack, isolatedSceneId: isolatedClipId })}
      scopeDepth={focusStack.length + (isIsolated ? 1 : 0)}
      backTitle={isIsolated ? level.path.at(-2)!.title : null}
      onBack={focus.leave}
    />
  );
}
