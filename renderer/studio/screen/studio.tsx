import { TriangleAlert } from "lucide-react";
import { useEffect, useLayoutEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { clamp } from "../../../src/shared/base/numbers.ts";
import { viewStart } from "../../../src/shared/schema/browser.ts";
import type { StudioSnapshot } from "../../../src/shared/studio-protocol.ts";
import { processingText, useBackgroundStatuses } from "../../media/background/index.ts";
import { Banner, SplitPane, useTheme } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { useWorkspace } from "../../shell/workspace/index.ts";
import { ProblemsPanel } from "../stage/problems/index.ts";
import { useNodePreviews, type StudioSession } from "../stage/session/index.ts";
import { StageFrame, type StageHost } from "../stage/index.ts";
import { focusClip } from "../timeline/index.ts";
import { ClipInspector } from "./clip-inspector.tsx";
import { EmptyTimelineNotice } from "./beginning/empty-state.tsx";
import { Dock, DockTabs, type DockPanel } from "./dock/dock.tsx";
import { ErrorBar } from "./bars/error-bar.tsx";
import { FocusModeBar } from "./bars/focus-mode-bar.tsx";
import {
  INSPECTOR_MAX_WIDTH,
  INSPECTOR_MIN_WIDTH,
  persistInspectorWidth,
  readInspectorWidth,
} from "./inspector-width.ts";
import { LevelTimeline } from "./dock/level-timeline.tsx";
import { shownLevel } from "./level.ts";
import { useStudioPresence } from "./presence.ts";
import { videoProblems } from "./problems.ts";
import { useStudioShortcuts } from "./shortcuts.ts";
import { StudioScreen } from "./studio-screen.ts";
import { StudioToolbar } from "./bars/studio-toolbar.tsx";
import { Transport } from "./dock/transport.tsx";

/** Narrowest picture, in pixels. */
const STAGE_MIN_WIDTH = 320;

interface StudioProps {
  /** It has a manifest. */
  session: StudioSession;
  /** Has the assistant build the video, as long as that has no clips. */
  onBuild?: () => void;
}

/** A video that plays, with its timeline, and the selected clip beside it. */
export function Studio({ session, onBuild }: StudioProps) {
  const { info } = useWorkspace();
  const [screen] = useState(() => new StudioScreen(session, info.manifest.id));
  useEffect(() => screen.start(), [screen]);
  const { editor, focus, layout, stage } = screen;
  const { playback } = stage;

  const snapshot = useStore(session).snapshot!;
  const edited = useStore(editor);
  const { manifest } = edited;
  const focused = useStore(focus);
  const { hiddenTracks, snap } = useStore(layout);
  const level = useMemo(() => shownLevel(manifest, focused), [manifest, focused]);
  const problems = useMemo(() => videoProblems(snapshot, manifest), [snapshot, manifest]);

  const [chosenFormat, setFormat] = useState("");
  const { id: formatId } = manifest.formats.find(({ id }) => id === chosenFormat) ?? manifest.formats[0]!;
  const [muted, setMuted] = useState(false);
  const [loop, setLoop] = useState(false);
  const [panel, setPanel] = useState<DockPanel>("timeline");
  const [inspectorOpen, setInspectorOpen] = useState(true);
  const [inspectorWidth] = useState(readInspectorWidth);

  const dark = useTheme().resolved === "dark";
  const { focusStack, isolatedClipId } = focused;
  const view = useMemo(
    () => ({ formatId, focusStack, isolatedClipId, propOverrides: {}, hiddenTracks: [...hiddenTracks] }),
    [formatId, focusStack, isolatedClipId, hiddenTracks],
  );
  useLayoutEffect(() => stage.show({ snapshot, manifest, view, muted, loop, dark }));

  // They are drawn from the file, and would take the power that a drag or quick typing needs.
  const isOnDisk = edited.saveState === "saved" || edited.saveState === "error";
  const previews = useNodePreviews({
    slug: session.slug,
    formatId,
    clipIds: level.tracks.flatMap((track) => track.clips.map(({ id }) => id)),
    revision: useMemo(() => {
      const { manifest, assetVersion, modules } = snapshot;
      return JSON.stringify([manifest, assetVersion, modules.map(({ id, version }) => [id, version])]);
    }, [snapshot]),
    paused: edited.isDragging || !isOnDisk,
  });

  const isSaved = edited.saveState === "saved";
  useStudioPresence(playback, { ...level, ...focused, manifest, formatId, isSaved, panel });

  const lastFrame = Math.max(0, level.durationInFrames - 1);
  useStudioShortcuts({
    save: () => void screen.save(),
    undo: editor.undo,
    redo: editor.redo,
    duplicate: screen.duplicateSelection,
    remove: () => panel === "timeline" && screen.removeSelection(),
    togglePlay: playback.togglePlay,
    leave: () => void (focus.leave() || focus.select(null)),
    step: (frames) => playback.seek(clamp(playback.state.frame + frames, 0, lastFrame)),
  });
  const showProblem = (clipId: string, frame?: number) => {
    // Only a timeline that is there comes along to the clip and the playhead.
    flushSync(() => {
      screen.showClip(clipId);
      setPanel("timeline");
    });
    focusClip(clipId);
    if (frame !== undefined) playback.seek(Math.max(0, frame - viewStart(manifest, focus.state)));
  };

  return (
    <>
      <StudioToolbar
        path={level.path}
        onLeaveTo={focus.leaveTo}
        formats={manifest.formats}
        formatId={formatId}
        onFormat={setFormat}
        save={edited}
        inspectorOpen={inspectorOpen}
        onToggleInspector={() => setInspectorOpen(!inspectorOpen)}
      />
      {snapshot.manifestErrors.length > 0 && (
        <div className="border-b border-line p-2">
          <Banner tone="warning" icon={<TriangleAlert />}>
            {`video.json has errors, so the preview is showing the last valid timeline. ${snapshot.manifestErrors[0]}`}
          </Banner>
        </div>
      )}
      <SplitPane
        label="Resize inspector"
        side="end"
        defaultWidth={inspectorWidth}
        min={INSPECTOR_MIN_WIDTH}
        max={INSPECTOR_MAX_WIDTH}
        restMin={STAGE_MIN_WIDTH}
        onResize={persistInspectorWidth}
        pane={
          inspectorOpen && (
            <ClipInspector screen={screen} manifest={manifest} snapshot={snapshot} previews={previews} />
          )
        }
      >
        <div className="relative min-h-0 flex-1 bg-sunken">
          <VideoStage host={stage} snapshot={snapshot} />
          {onBuild && <EmptyTimelineNotice onBuild={onBuild} />}
          {level.path.length > 1 && <FocusModeBar title={level.path.at(-1)!.title} onBack={focus.leave} />}
          {problems.errors.length > 0 && (
            <ErrorBar
              errors={problems.errors}
              onShowProblems={() => setPanel("problems")}
              onReload={() => screen.reload()}
            />
          )}
        </div>
      </SplitPane>
      <Dock layout={layout}>
        <Transport
          playback={playback}
          lastFrame={lastFrame}
          durationInFrames={level.durationInFrames}
          fps={manifest.fps}
          editor={editor}
          snap={snap}
          onToggleSnap={layout.toggleSnap}
          loop={loop}
          onToggleLoop={() => setLoop(!loop)}
          muted={muted}
          onToggleMuted={() => setMuted(!muted)}
        >
          <DockTabs panel={panel} onChange={setPanel} problems={problems} />
        </Transport>
        <div className="min-h-0 flex-1">
          {panel === "timeline" ? (
            <LevelTimeline screen={screen} level={level} previews={previews} problems={problems} />
          ) : (
            <ProblemsPanel diagnostics={problems.diagnostics} onSelectClip={showProblem} />
          )}
        </div>
      </Dock>
    </>
  );
}

/** The stage, whose badge tells of footage that is being processed. Progress redraws this alone. */
function VideoStage({ host, snapshot }: { host: StageHost; snapshot: StudioSnapshot }) {
  const backgroundStatus = processingText(Object.keys(snapshot.backgrounds), useBackgroundStatuses());
  return <StageFrame host={host} processing={snapshot.processing} backgroundStatus={backgroundStatus} />;
}
