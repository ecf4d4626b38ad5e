import { useMemo } from "react";
import type { NodePreview } from "../../../../src/shared/studio.ts";
import { classes, nodeWaveform, type FilePeaks } from "../../../kit/index.ts";
import type { DrawnClip } from "./drawn-clip.ts";

/** Pixels. Narrow clips get fewer and wider bars. */
const BAR_WIDTH = 2;
const WIDE_BAR_WIDTH = 4;
const BAR_GAP = 1;
const NARROW_CLIP = 48;

export interface WaveformProps {
  preview: NodePreview;
  peaks: ReadonlyMap<string, FilePeaks>;
  durationInFrames: number;
  drawn: DrawnClip;
  /** Pixels, from the clip's lower edge up. */
  height: number;
  /** Stands on a picture. */
  overImage: boolean;
  muted: boolean;
}

/** How loud the clip is along its length, as one shape. Where nothing sounds or nothing is known yet, it has gaps. */
export function Waveform({
  preview: { audio, fps },
  peaks,
  durationInFrames,
  drawn: { from, to, width },
  height,
  overImage,
  muted,
}: WaveformProps) {
  const barWidth = width < NARROW_CLIP ? WIDE_BAR_WIDTH : BAR_WIDTH;
  const pitch = barWidth + BAR_GAP;
  const count = Math.max(1, Math.floor(width / pitch));
  const framesPerBar = durationInFrames / count;
  const first = Math.min(count - 1, Math.floor(from / framesPerBar));
  const last = Math.min(count, Math.max(first + 1, Math.ceil(to / framesPerBar)));

  const levels = useMemo(() => {
    const start = first * framesPerBar;
    const layers = audio.map((layer) => ({ ...layer, startFrame: layer.startFrame - start }));
    return nodeWaveform(layers, peaks, fps, (last - first) * framesPerBar, last - first);
  }, [audio, peaks, fps, framesPerBar, first, last]);
  const shape = useMemo(
    () =>
      levels
        .map((level, bar) =>
          level === null
            ? ""
            : `M${bar * pitch + barWidth / 2} ${height}v${-Math.max(1, Math.round(level * (height - 1)))}`,
        )
        .join(""),
    [levels, pitch, barWidth, height],
  );
  const share = (bars: number) => `${((bars * pitch) / width) * 100}%`;
  return (
    <>
      {overImage && (
        <div
          style={{ height }}
          className={classes(
            "absolute inset-x-0 bottom-0 bg-linear-to-t from-picture-shade to-transparent",
            muted && "opacity-50",
          )}
        />
      )}
      <svg
        viewBox={`0 0 ${(last - first) * pitch} ${height}`}
        preserveAspectRatio="none"
        style={{ left: share(first), width: share(last - first), height }}
        className={classes(
          "absolute bottom-0",
          muted ? "text-muted" : overImage ? "text-picture-wave" : "text-accent opacity-80",
        )}
      >
        <path
          d={shape}
          stroke="currentColor"
          strokeWidth={barWidth}
          fill="none"
          shapeRendering="crispEdges"
        />
      </svg>
    </>
  );
}
