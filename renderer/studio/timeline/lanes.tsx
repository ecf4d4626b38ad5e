import { memo, useMemo } from "react";
import type { Clip } from "../../../src/shared/schema/browser.ts";
import type { NodePreview } from "../../../src/shared/studio.ts";
import { trackPlacements } from "../../../src/shared/timeline/index.ts";
import { classes, type FilePeaks } from "../../kit/index.ts";
import type { TimelineProps } from "../inputs.ts";
import { MIN_CLIP_WIDTH, NODE_INSET } from "./dimensions.ts";
import { emptyReason, TimelineNode } from "./node/timeline-node.tsx";
import { PlayheadLine } from "./playhead.tsx";
import type { TrackRow } from "./rows.ts";
import { Axis } from "./view/axis.tsx";
import { useView, type DrawnStretch, type Viewport } from "./view/viewport.ts";

/** How far the strips that trim a clip reach beyond it and into it, in pixels. */
const TRIM_OUTSIDE = 4;
const TRIM_INSIDE = 6;

export interface LanesProps extends Pick<
  TimelineProps,
  | "fps"
  | "previews"
  | "peaks"
  | "selectedClipId"
  | "focusedClipId"
  | "problemClipIds"
  | "disabledClipIds"
  | "editable"
  | "playback"
> {
  viewport: Viewport;
  rows: readonly TrackRow[];
  axisFrames: number;
  /** The frame of the tracks that stands at 0. */
  origin: number;
}

/** All clips of the level, and the playhead over them. Who holds the lanes hears what is pressed on them. */
export const Lanes = ({ viewport, rows, playback, ...looks }: LanesProps) => {
  const drawn = useView(viewport, (view) => view.drawn);
  return (
    <Axis viewport={viewport} frames={looks.axisFrames}>
      {rows.map((row) => (
        <Lane key={row.track.id} {...looks} {...row} drawn={drawn} />
      ))}
      <PlayheadLine playback={playback} axisFrames={looks.axisFrames} />
    </Axis>
  );
};

type LaneProps = Omit<LanesProps, "viewport" | "rows" | "playback"> & TrackRow & { drawn: DrawnStretch };

const Lane = memo(function Lane(props: LaneProps) {
  const { track, drawn, axisFrames, focusedClipId, isLocked, isSetAside } = props;
  const placements = useMemo(() => trackPlacements({ track }), [track]);
  return (
    <div
      role="group"
      aria-label={props.title}
      style={{ height: props.height }}
      className={classes(
        "timeline-lane relative",
        isLocked && "timeline-lane-locked",
        isSetAside && "opacity-40 grayscale",
      )}
    >
      {placements.map(({ sceneId, scene, from, durationInFrames }, index) => {
        const start = from - props.origin;
        const after = placements[index + 1];
        const isDrawn = start < drawn.to && start + durationInFrames > drawn.from;
        return (
          <ClipBlock
            key={sceneId}
            clip={scene}
            start={start}
            axisFrames={axisFrames}
            gapAfter={after ? after.from - from - durationInFrames : Infinity}
            drawnFrom={isDrawn ? Math.max(0, drawn.from - start) : 0}
            drawnTo={isDrawn ? Math.min(durationInFrames, drawn.to - start) : 0}
            pixelsPerFrame={drawn.pixelsPerFrame}
            fps={props.fps}
            preview={props.previews.get(sceneId)}
            peaks={props.peaks}
            isOpened={sceneId === focusedClipId}
            isSelected={sceneId === props.selectedClipId}
            hasProblem={props.problemClipIds.has(sceneId)}
            isDisabled={props.disabledClipIds.has(sceneId)}
            isEditable={props.editable && !isLocked}
            isMinimised={props.isMinimised}
            isHidden={props.isHidden}
            isBeside={focusedClipId !== null && !isSetAside && sceneId !== focusedClipId}
          />
        );
      })}
    </div>
  );
});

interface ClipBlockProps {
  clip: Clip;
  /** On the axis. */
  start: number;
  axisFrames: number;
  gapAfter: number;
  /** What of the clip is drawn, in frames from its start; nothing when both are 0. */
  drawnFrom: number;
  drawnTo: number;
  pixelsPerFrame: number;
  fps: number;
  preview: NodePreview | undefined;
  peaks: ReadonlyMap<string, FilePeaks>;
  isOpened: boolean;
  isSelected: boolean;
  hasProblem: boolean;
  isDisabled: boolean;
  isEditable: boolean;
  isMinimised: boolean;
  isHidden: boolean;
  /** Another clip of its track is isolated. */
  isBeside: boolean;
}

const ClipBlock = memo(function ClipBlock(props: ClipBlockProps) {
  const { clip, start, axisFrames, preview, isOpened, isSelected, isEditable, pixelsPerFrame } = props;
  const { id, title, durationInFrames, gapBeforeFrames = 0 } = clip;
  const share = (frames: number) => `${(frames / axisFrames) * 100}%`;
  return (
    <div
      data-clip={id}
      style={{
        left: share(start),
        width: `max(${MIN_CLIP_WIDTH}px, ${share(durationInFrames)} - 1px)`,
        insetBlock: NODE_INSET,
      }}
      className={classes(
        "group/clip absolute",
        isEditable ? "cursor-grab" : isOpened && "cursor-pointer",
        props.isHidden ? "opacity-35 grayscale" : props.isBeside && "opacity-45",
      )}
    >
      <div
        role="button"
        tabIndex={0}
        aria-label={title}
        aria-pressed={isSelected}
        title={emptyReason(preview) ?? (isOpened ? `${title} · double-click to leave` : title)}
        className="absolute inset-0 rounded-sm outline-offset-1"
      >
        {props.drawnTo > 0 && (
          <TimelineNode
            title={title}
            durationInFrames={durationInFrames}
            fps={props.fps}
            pixelsPerFrame={pixelsPerFrame}
            from={props.drawnFrom}
            to={props.drawnTo}
            preview={preview}
            peaks={props.peaks}
            selected={isSelected || isOpened}
            problem={props.hasProblem}
            disabled={props.isDisabled}
            editable={isEditable}
            collapsed={props.isMinimised}
          />
        )}
      </div>
      {isEditable && props.drawnTo > 0 && (
        <>
          <TrimStrip side="left" gapPx={gapBeforeFrames * pixelsPerFrame} />
          <TrimStrip side="right" gapPx={props.gapAfter * pixelsPerFrame} />
        </>
      )}
    </div>
  );
});

/**
 * Where a press trims a clip. Of a narrow clip it leaves the middle, to move it by, and of a gap the half that is
 * nearer to the neighbour: at a cut, each side trims its own clip.
 */
function TrimStrip({ side, gapPx }: { side: "left" | "right"; gapPx: number }) {
  const outside = Math.min(TRIM_OUTSIDE, gapPx / 2);
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={side === "left" ? "Trim start" : "Trim end"}
      data-trim={side === "left" ? "trimStart" : "trimEnd"}
      style={{ [side]: -outside, width: `calc(${outside}px + min(${TRIM_INSIDE}px, 25%))` }}
      className="absolute inset-y-0 cursor-ew-resize"
    />
  );
}
