export { videoClipCacheKey } from "../../../src/shared/render/media.ts";

/** How many frames of the video a stretch of footage fills: up to its end, else as long as its sequence. */
export function videoClipDurationInFrames({
  startFromSeconds,
  endAtSeconds,
  fps,
  playbackRate = 1,
  sequenceDurationInFrames,
}: {
  startFromSeconds: number;
  endAtSeconds?: number | undefined;
  fps: number;
  playbackRate?: number | undefined;
  sequenceDurationInFrames?: number | undefined;
}): number {
  if (endAtSeconds !== undefined) {
    const seconds = Math.max(0, endAtSeconds - startFromSeconds);
    return Math.max(1, Math.round((seconds / playbackRate) * fps));
  }
  if (sequenceDurationInFrames === undefined) {
    throw new Error("videoClipDurationInFrames requires endAtSeconds or sequenceDurationInFrames");
  }
  return Math.max(1, sequenceDurationInFrames);
}

/** Where in the file the footage ends, in seconds. */
export function effectiveVideoEndAtSeconds({
  startFromSeconds,
  endAtSeconds,
  clipDurationInFrames,
  fps,
  playbackRate = 1,
}: {
  startFromSeconds: number;
  endAtSeconds?: number | undefined;
  clipDurationInFrames: number;
  fps: number;
  playbackRate?: number | undefined;
}): number {
  return endAtSeconds ?? startFromSeconds + (clipDurationInFrames / fps) * playbackRate;
}

/** The second of the file that a frame shows. With an end, the last one shown lies a frame before it. */
export function mediaTimeForFrame({
  localFrame,
  fps,
  startFromSeconds,
  endAtSeconds,
  playbackRate = 1,
}: {
  localFrame: number;
  fps: number;
  startFromSeconds: number;
  endAtSeconds?: number | undefined;
  playbackRate?: number | undefined;
}): number {
  const time = startFromSeconds + (localFrame / fps) * playbackRate;
  if (endAtSeconds === undefined) return Math.max(0, time);
  return Math.min(time, Math.max(startFromSeconds, endAtSeconds - 1 / fps));
}
