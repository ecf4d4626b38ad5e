/** A factor, or a function that answers one for each frame of the sound, counted from the sound's start. */
export type Volume = number | ((frame: number) => number);

export const volumeAt = (volume: Volume, frame: number): number =>
  typeof volume === "function" ? volume(frame) : volume;

/** A sound's factor for each frame of the whole video: 0 where it isn't heard, and never below 0. */
export function buildVolumePerFrame({
  totalFrames,
  startFromFrame,
  durationInFrames = Infinity,
  volume,
}: {
  totalFrames: number;
  startFromFrame: number;
  durationInFrames?: number | undefined;
  volume: Volume;
}): number[] {
  return Array.from({ length: totalFrames }, (_, frame) => {
    const local = frame - startFromFrame;
    return local < 0 || local >= durationInFrames ? 0 : Math.max(0, volumeAt(volume, local));
  });
}
