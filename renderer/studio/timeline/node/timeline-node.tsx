import { CircleAlert } from "lucide-react";
import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import { formatNodeDuration } from "../../../../src/shared/base/times.ts";
import { classes } from "../../../shell/kit/index.ts";
import { LABEL_WIDTH } from "../dimensions.ts";
import { hasPicture } from "./paint-clip.ts";

/** How a clip looks on top of its pictures and sounds, which lie on the lane's canvas. */
export interface NodeLook {
  /** Absent until it arrives. */
  preview: NodePreview | undefined;
  /** Selected, or the clip that is opened. */
  isSelected: boolean;
  /** The pointer is on it. */
  isHovered: boolean;
  hasProblem: boolean;
  /** Its component has stopped answering. */
  isDisabled: boolean;
  isMinimised: boolean;
}

const isEmpty = ({ visual, frames, audio }: NodePreview) =>
  (visual === "none" || frames.length === 0) && audio.length === 0;

/** Why a clip shows neither picture nor sound; null for one that does, or isn't known yet. */
export const emptyReason = (preview: NodePreview | undefined): string | null =>
  preview && isEmpty(preview) ? (preview.error ?? "Nothing to see or hear in this clip") : null;

/** The classes of a clip's frame. Problems show before the selection, and a clip that is off before both. */
export function frameLook({ preview, isSelected, isHovered, hasProblem, isDisabled }: NodeLook): string {
  return classes(
    "rounded-[min(5px,12%)] border transition-[border-color,box-shadow] duration-150",
    !preview ? "timeline-clip-loading" : isEmpty(preview) && "bg-press",
    isDisabled
      ? "border-line-strong"
      : hasProblem
        ? "border-danger"
        : isSelected
          ? "border-accent shadow-[0_0_0_1px_var(--accent),0_0_10px_1px_var(--accent-line)]"
          : isHovered
            ? "border-accent shadow-[0_0_0_3px_var(--accent-soft)]"
            : hasPicture(preview)
              ? "border-faint"
              : "border-accent-line",
  );
}

/** Whether a clip's title is there without the pointer. */
export const isTitled = ({ preview, isSelected, hasProblem }: NodeLook) =>
  isSelected || hasProblem || !preview || isEmpty(preview);

export interface NodeTitleProps extends NodeLook {
  title: string;
  durationInFrames: number;
  fps: number;
}

/** Along the top of a clip. The container says how much of it has room. */
export const NodeTitle = ({ title, durationInFrames, fps, ...look }: NodeTitleProps) => (
  <div
    className={classes(
      "absolute inset-x-px top-px flex items-start gap-1 rounded-t-[4px] px-2 text-2xs transition-opacity duration-150 @max-[20px]:hidden starting:opacity-0",
      look.isMinimised ? "h-5 pt-px" : "h-7 pt-1",
      look.isDisabled && "opacity-55",
      hasPicture(look.preview)
        ? "bg-linear-to-b from-picture-shade to-transparent text-on-picture text-shadow-xs"
        : "bg-linear-to-b from-panel from-55% to-transparent text-ink",
    )}
  >
    {/* Of a clip that begins or ends out of sight, both stay in sight. */}
    <span style={{ left: LABEL_WIDTH + 8 }} className="sticky flex min-w-0 gap-1 font-semibold">
      {look.hasProblem && <CircleAlert className="mt-px size-3.5 shrink-0 fill-danger text-on-accent" />}
      <span className="truncate">{title}</span>
    </span>
    <span className="sticky right-2 ml-auto font-mono text-[10px] @max-[104px]:hidden">
      {formatNodeDuration({ frames: durationInFrames, fps })}
    </span>
  </div>
);
