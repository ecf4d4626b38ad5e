import type { VideoManifest } from "../../../shared/schema/browser.ts";
import { allClipStartFrames } from "../../../shared/schema/placements.ts";
import type { RenderAudioClip, RenderVideoClip } from "../../../shared/stage-protocol.ts";
import type { RenderWindow } from "./render-window.ts";

export interface CollectedMedia {
  sounds: RenderAudioClip[];
  footage: RenderVideoClip[];
  /** The frames at which something begins. */
  starts: number[];
}

interface Visits {
  manifest: VideoManifest;
  durationInFrames: number;
  /** Frames to visit as well. */
  frames?: readonly number[];
  /** Called while a visited frame is drawn. */
  visited?: (frame: number) => Promise<void>;
}

/**
 * Finds all sounds and footage of a video by visiting the frames at which something begins: the clips, and then
 * what the drawn components say will begin later. Always forwards, because an element that mounts a second time
 * would count as a second sound.
 */
export async function collectMedia(
  window: RenderWindow,
  { manifest, durationInFrames, frames = [], visited }: Visits,
  signal?: AbortSignal,
): Promise<CollectedMedia> {
  const sounds = new Map<string, RenderAudioClip>();
  const footage = new Map<string, RenderVideoClip>();
  const starts: number[] = [];
  const ahead = new Set([0, ...frames, ...allClipStartFrames(manifest)]);
  for (let frame = 0; frame < durationInFrames; frame = Math.min(...ahead)) {
    signal?.throwIfAborted();
    starts.push(frame);
    await window.drawFrame(frame);
    await visited?.(frame);
    const { audio, video, laterStarts } = await window.collect();
    for (const sound of audio) sounds.set(sound.id, sound);
    for (const piece of video) footage.set(piece.id, piece);
    for (const start of laterStarts) ahead.add(start);
    for (const start of ahead) if (start <= frame) ahead.delete(start);
  }
  return { sounds: [...sounds.values()], footage: [...footage.values()], starts };
}
