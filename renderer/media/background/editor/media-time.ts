import { useEffect, useState, type RefObject } from "react";
import type { FootageReport } from "../../../../src/shared/media/background-jobs.ts";

/** A seek to a frame's very start can land on the frame before it, so it aims so far behind that. Seconds. */
const INTO_FRAME = 0.002;

/** Returns the start of the nearest frame of the footage; without a report, the nearest hundredth of a second. */
export function snapToFrame(seconds: number, info: FootageReport | undefined): number {
  if (!info) return Math.round(seconds * 100) / 100;
  const frames = Math.round(info.duration * info.fps) || Infinity;
  return Math.min(Math.round(seconds * info.fps), frames - 1) / info.fps;
}

/** Moves a video to the frame that starts at this time, unless it stands there. */
export function showFrame(video: HTMLVideoElement, frameStart: number): void {
  const position = frameStart + INTO_FRAME;
  if (Math.abs(video.currentTime - position) > INTO_FRAME / 2) video.currentTime = position;
}

/** A video that can't be played says so by standing still. */
export const play = (video: HTMLVideoElement) => void video.play().catch(() => {});

/**
 * Where a video stands, and the event handlers that it needs for that. While another source loads, the last values
 * stay.
 */
export function useMediaTime(ref: RefObject<HTMLVideoElement | null>) {
  const [time, setTime] = useState(0);
  const [duration, setDuration] = useState(0);
  const [playing, setPlaying] = useState(false);

  useEffect(() => {
    if (!playing) return;
    let frame = requestAnimationFrame(function follow() {
      if (ref.current?.readyState) setTime(ref.current.currentTime);
      frame = requestAnimationFrame(follow);
    });
    return () => cancelAnimationFrame(frame);
  }, [ref, playing]);

  const readTime = () => ref.current?.readyState && setTime(ref.current.currentTime);
  const handlers = {
    onDurationChange: () => setDuration(Number.isFinite(ref.current?.duration) ? ref.current!.duration : 0),
    onSeeking: readTime,
    onPlay: () => setPlaying(true),
    onPause: () => {
      readTime();
      setPlaying(false);
    },
    onError: () => setPlaying(false),
  };
  return { state: { time, duration, playing }, handlers };
}

/** A player's loop and mute buttons. */
export function usePlayerToggles() {
  const [loop, onLoopChange] = useState(true);
  const [muted, onMutedChange] = useState(false);
  return { loop, onLoopChange, muted, onMutedChange };
}
