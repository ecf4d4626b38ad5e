import { ArrowLeft, Plus } from "lucide-react";
import { memo, useEffect, useMemo, useState } from "react";
import type { Track } from "../../../src/shared/schema/browser.ts";
import { trackPlacements } from "../../../src/shared/timeline/index.ts";
import { Button } from "../../shell/kit/index.ts";
import type { TimelineProps } from "../inputs.ts";
import { ContextStrip } from "./context-strip.tsx";
import { Corner } from "./corner.tsx";
import { FOOTER_HEIGHT, LABEL_WIDTH } from "./dimensions.ts";
import { Lanes } from "./lanes/lanes.tsx";
import { TimelineNavigator } from "./navigator/navigator.tsx";
import { trackRows } from "./tracks/rows.ts";
import { Ruler } from "./ruler.tsx";
import "./timeline.css";
import { TrackLabels } from "./tracks/track-labels.tsx";
import { axisFrames } from "./view/axis.tsx";
import { focusOriginFrame } from "./view/level.ts";
import { ScrollArea } from "./view/scroll-area.tsx";
import { useZoomKeys } from "./view/gestures.ts";
import { Viewport } from "./view/viewport.ts";

/** One level of the video: its tracks as lanes under a ruler, the topmost layer first. */
export function Timeline(props: TimelineProps) {
  const { tracks, durationInFrames, playback, editable, focusedClipId, context } = props;
  const [viewport] = useState(() => new Viewport());

  const rows = trackRows(props);
  const origin = focusOriginFrame(tracks, focusedClipId);
  const axis = axisFrames(durationInFrames);

  const { problemClipIds } = props;
  const problems = useMemo(
    () => problemFrames(tracks, problemClipIds, origin, durationInFrames),
    [tracks, problemClipIds, origin, durationInFrames],
  );

  useEffect(() => () => viewport.dispose(), [viewport]);
  useZoomKeys(viewport, () => playback.state.frame);

  return (
    <section aria-label="Timeline" className="flex h-full min-h-0 flex-col overflow-clip bg-canvas">
      {context && <ContextStrip {...props} context={context} viewport={viewport} />}
      <ScrollArea viewport={viewport}>
        <div className="sticky top-0 left-0 z-30 border-r border-b border-line bg-panel">
          <Corner
            viewport={viewport}
            playback={playback}
            collapsed={props.collapsed}
            onToggleCollapsed={props.onToggleCollapsed}
          />
        </div>
        <div onClick={() => props.onSelect(null)} className="sticky top-0 z-20 border-b border-line bg-panel">
          <Ruler
            viewport={viewport}
            axisFrames={axis}
            playback={playback}
            fps={props.fps}
            durationInFrames={durationInFrames}
            onSeek={props.onSeek}
          />
        </div>
        <TrackLabels {...props} rows={rows} />
        <Lanes {...props} viewport={viewport} rows={rows} axisFrames={axis} origin={origin} />
      </ScrollArea>
      <footer style={{ height: FOOTER_HEIGHT }} className="relative z-40 flex border-t border-line bg-panel">
        <div
          style={{ width: LABEL_WIDTH }}
          className="flex shrink-0 items-center border-r border-line px-1.5"
        >
          <LevelAction
            editable={editable}
            addTrack={props.addTrack}
            backTitle={props.backTitle}
            onBack={props.onBack}
          />
        </div>
        <TimelineNavigator
          viewport={viewport}
          playback={playback}
          problemFrames={problems}
          focused={props.scopeDepth > 0}
        />
      </footer>
    </section>
  );
}

/** What can be done with the level as a whole. */
const LevelAction = memo(function LevelAction({
  editable,
  addTrack,
  backTitle,
  onBack,
}: Pick<TimelineProps, "editable" | "addTrack" | "backTitle" | "onBack">) {
  if (editable) {
    return (
      <Button variant="ghost" size="sm" icon={<Plus />} onClick={addTrack}>
        Add track
      </Button>
    );
  }
  return (
    backTitle !== null && (
      <Button
        variant="ghost"
        size="sm"
        icon={<ArrowLeft />}
        tooltip="Leave the isolated clip (Esc)"
        className="min-w-0 shrink!"
        onClick={onBack}
      >
        <span className="truncate">Back to {backTitle}</span>
      </Button>
    )
  );
});

const NONE: readonly number[] = [];

/** Where clips with problems begin, as far as that is in sight on this level. */
const problemFrames = (
  tracks: readonly Track[],
  problemClipIds: ReadonlySet<string>,
  origin: number,
  durationInFrames: number,
) =>
  problemClipIds.size === 0
    ? NONE
    : tracks
        .flatMap((track) => trackPlacements({ track }))
        .filter(({ sceneId }) => problemClipIds.has(sceneId))
        .map(({ from }) => from - origin)
        .filter((frame) => frame >= 0 && frame <= durationInFrames);
