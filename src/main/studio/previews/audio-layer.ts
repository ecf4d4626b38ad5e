import { originalMediaPath } from "../../../shared/background.ts";
import type { RenderAudioClip } from "../../../shared/stage-protocol.ts";
import type { AudioLayer } from "../../../shared/studio-protocol.ts";

/** Frames. What is said to have begun earlier is kept from filling the memory. */
const LONGEST_LEAD = 1_000_000;

/** A sound as a timeline draws it; null when there is nothing to hear, or no file of the workspace to read. */
export function audioLayer(sound: RenderAudioClip): AudioLayer | null {
  const { startFromFrame: startFrame, volumePerFrame, loop, mediaStartSeconds, mediaEndSeconds } = sound;
  const src = originalMediaPath(sound.src);
  if (!src) return null;
  const durationInFrames = Math.max(1, sound.durationInFrames ?? volumePerFrame.length - startFrame);
  const heard = volumePerFrame
    .slice(Math.max(0, startFrame), Math.max(0, startFrame + durationInFrames))
    .map((volume) => Math.round(volume * 100) / 100);
  const [first = 1] = heard;
  const isConstant = heard.every((volume) => volume === first);
  if (isConstant && first === 0) return null;
  // The part of a sound that comes before the clip has no volumes of its own.
  const lead = Array.from({ length: Math.min(LONGEST_LEAD, -startFrame) }, () => first);
  return {
    src,
    startFrame,
    durationInFrames,
    loop,
    ...(mediaStartSeconds !== undefined && { mediaStartSeconds }),
    ...(mediaEndSeconds !== undefined && { mediaEndSeconds }),
    volume: isConstant ? [first] : [...lead, ...heard],
  };
}
