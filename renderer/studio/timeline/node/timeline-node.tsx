import { CircleAlert } from "lucide-react";
import { memo } from "react";
import type { NodePreview } from "../../../../src/shared/studio.ts";
import { formatNodeDuration } from "../../../../src/shared/times.ts";
import { classes, type FilePeaks } from "../../../kit/index.ts";
import { COLLAPSED_NODE_HEIGHT, NODE_HEIGHT } from "../dimensions.ts";
import { clipWidth, type DrawnClip } from "./drawn-clip.ts";
import { Thumbnails } from "./thumbnails.tsx";
import { Waveform } from "./waveform.tsx";

/** Of a clip with a picture, how much of its height the sound takes. */
const WAVE_SHARE = 2 / 3;
/** Clips narrower than this, in pixels, don't say how long they are; nor, below the second, anything else. */
const SHOW_DURATION_WIDTH = 104;
const SHOW_TITLE_WIDTH = 20;

export interface TimelineNodeProps {
  title: string;
  durationInFrames: number;
  fps: number;
  pixelsPerFrame: number;
  /** The part of the clip that is drawn, in frames from its start. */
  from: number;
  to: number;
  /** Absent until it arrives. */
  preview: NodePreview | undefined;
  peaks: ReadonlyMap<string, FilePeaks>;
  selected: boolean;
  problem: boolean;
  /** Its component has stopped answering. */
  disabled: boolean;
  editable: boolean;
  /** For a minimised lane. */
  collapsed?: boolean;
}

/**
 * What a clip looks like: its pictures, its sound, its title. It takes no pointer of its own; what shows while the
 * pointer is over a clip belongs to the "clip" group around it.
 */
export const TimelineNode = memo(function TimelineNode({
  title,
  durationInFrames,
  fps,
  pixelsPerFrame,
  from,
  to,
  preview,
  peaks,
  selected,
  problem,
  disabled,
  editable,
  collapsed = false,
}: TimelineNodeProps) {
  const hasPicture = preview !== undefined && preview.visual !== "none" && preview.frames.length > 0;
  const hasAudio = preview !== undefined && preview.audio.length > 0;
  const isEmpty = !hasPicture && !hasAudio;
  const width = clipWidth(durationInFrames, pixelsPerFrame);
  const drawn: DrawnClip = { from, to, pixelsPerFrame, width };
  const height = (collapsed ? COLLAPSED_NODE_HEIGHT : NODE_HEIGHT) - 2;
  const look = disabled ? "disabled" : problem ? "problem" : selected ? "selected" : "plain";

  return (
    <div
      className={classes(
        "pointer-events-none absolute inset-0 overflow-clip rounded-sm border transition-[border-color,box-shadow] duration-150",
        hasPicture ? "bg-panel" : "bg-accent-soft",
        LOOKS[look],
        look === "plain" && (hasPicture ? PICTURE_LOOK : SOUND_LOOK),
      )}
    >
      <div className={classes("absolute inset-0", disabled && "grayscale")}>
        {!preview && <div className="timeline-clip-loading absolute inset-0" />}
        {preview && isEmpty && <div className="absolute inset-0 bg-press" />}
        {hasPicture && <Thumbnails preview={preview} drawn={drawn} />}
        {hasAudio && (
          <Waveform
            preview={preview}
            peaks={peaks}
            durationInFrames={durationInFrames}
            drawn={drawn}
            height={hasPicture ? Math.round(height * WAVE_SHARE) : height - (collapsed ? 4 : 6)}
            overImage={hasPicture}
            muted={disabled}
          />
        )}
      </div>
      {width >= SHOW_TITLE_WIDTH && (
        <div
          className={classes(
            "absolute inset-x-0 top-0 flex items-start gap-1 px-1.5 text-2xs transition-opacity duration-150",
            collapsed ? "h-5 pt-0.5" : "h-7 pt-1",
            hasPicture
              ? "bg-linear-to-b from-picture-shade to-transparent text-on-picture"
              : "bg-linear-to-b from-panel to-transparent text-ink",
            !(selected || problem || isEmpty) && "opacity-0 group-hover/clip:opacity-100",
          )}
        >
          {problem && <CircleAlert className="mt-0.5 size-3 shrink-0 text-danger-ink" />}
          <span className="min-w-0 flex-1 truncate font-semibold">{title}</span>
          {width >= SHOW_DURATION_WIDTH && (
            <span className="font-mono text-[10px]">
              {formatNodeDuration({ frames: durationInFrames, fps })}
            </span>
          )}
        </div>
      )}
      {editable && !disabled && width >= SHOW_TITLE_WIDTH && (
        <>
          <Handle side="left" visible={selected} small={collapsed} />
          <Handle side="right" visible={selected} small={collapsed} />
        </>
      )}
    </div>
  );
}, isSame);

const PICTURE_LOOK =
  "border-line-strong group-hover/clip:border-accent group-hover/clip:shadow-[0_0_0_3px_var(--accent-soft)]";
const SOUND_LOOK = "border-accent-line group-hover/clip:border-accent";
const LOOKS = {
  plain: "",
  selected: "border-accent shadow-[0_0_0_1px_var(--accent),0_0_10px_1px_var(--accent-line)]",
  problem: "border-danger",
  disabled: "border-line-strong opacity-55",
};

/** Why a clip shows neither picture nor sound; null for one that does, or isn't known yet. */
export function emptyReason(preview: NodePreview | undefined): string | null {
  if (!preview || preview.audio.length > 0) return null;
  if (preview.visual !== "none" && preview.frames.length > 0) return null;
  return preview.error ?? "Nothing to see or hear in this clip";
}

/** Shows where a clip can be trimmed. */
const Handle = ({ side, visible, small }: { side: "left" | "right"; visible: boolean; small: boolean }) => (
  <span
    className={classes(
      "absolute top-1/2 w-[5px] -translate-y-1/2 rounded-full bg-accent ring-1 ring-on-accent transition-opacity duration-150",
      side === "left" ? "left-0.5" : "right-0.5",
      small ? "h-3.5" : "h-5",
      !visible && "opacity-0 group-hover/clip:opacity-100",
    )}
  />
);

/** Peaks arrive file by file; a clip is drawn anew only for those that it plays. */
function isSame(before: TimelineNodeProps, now: TimelineNodeProps): boolean {
  const keys = Object.keys(now) as (keyof TimelineNodeProps)[];
  return keys.every(
    (key) =>
      now[key] === before[key] ||
      (key === "peaks" &&
        now.preview?.audio.every(({ src }) => now.peaks.get(src) === before.peaks.get(src)) !== false),
  );
}
