import { useEffect, useRef } from "react";
import { formatNodeDuration } from "../../../src/shared/base/times.ts";
import { useStore, type Store } from "../../store.ts";
import type { Playback } from "../inputs.ts";
import { GUTTER } from "./dimensions.ts";
import type { Viewport } from "./view/viewport.ts";

/** Half the width of the time beside the playhead, in pixels: at the start it stays whole. */
const PILL_HALF_WIDTH = 34;

interface PlayheadProps {
  playback: Store<Playback>;
  /** Length of the axis that it stands on. */
  axisFrames: number;
}

const useFrame = (playback: Store<Playback>) => useStore(playback).frame;

/** The line over the clips. */
export function PlayheadLine({ playback, axisFrames }: PlayheadProps) {
  const frame = useFrame(playback);
  return (
    <div
      style={{ left: `${(frame / axisFrames) * 100}%` }}
      className="pointer-events-none absolute inset-y-0 -ml-px w-0.5 bg-accent will-change-transform"
    />
  );
}

/** The time on the ruler, with a stem down to the line. */
export function PlayheadTime({ playback, axisFrames, fps }: PlayheadProps & { fps: number }) {
  const frame = useFrame(playback);
  const place = `${(frame / axisFrames) * 100}%`;
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-0 h-5.5">
      <div style={{ left: place }} className="absolute bottom-0 -ml-px h-1.5 w-0.5 bg-accent" />
      <div
        style={{ left: `max(${PILL_HALF_WIDTH - GUTTER}px, ${place})` }}
        className="absolute top-0 -translate-x-1/2 rounded-sm bg-accent px-1.5 font-mono text-[10px] leading-4 text-on-accent tabular-nums"
      >
        {formatNodeDuration({ frames: frame, fps })}
      </div>
    </div>
  );
}

/**
 * Keeps the playhead in sight. It waits for the drawing: a playhead that moved because another level is on show must
 * not move the view of the level before.
 */
export function useFollowing(viewport: Viewport, playback: Store<Playback>, isOn: boolean) {
  const frame = useFrame(playback);
  const last = useRef(frame);
  useEffect(() => {
    if (frame !== last.current && isOn) viewport.follow(frame);
    last.current = frame;
  }, [viewport, frame, isOn]);
}
