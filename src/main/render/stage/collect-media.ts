import type { VideoManifest } from "../../../shared/schema/browser.ts";
import { allClipStartFrames } from "../../../shared/schema/placements.ts";
import type { RenderAudioClip, RenderVideoClip } from "../../../shared/stage-protocol.ts";
import { readFootage, readSounds } from "./media-records.ts";
import type { RenderWindow } from "./render-window.ts";

export interface CollectedMedia {
  sounds: RenderAudioClip[];
  footage: RenderVideoClip[];
  /** The frames at which something begins. */
  starts: number[];
}

/**
 * Finds all sounds and footage of a video by visiting the frames at which something begins: the clips, and then
 * what the drawn components say will begin later. Always forwards, because an element that mounts a second time
 * would count as a second sound.
 */
export async function collectMedia(
  window: RenderWindow,
  { manifest, durationInFrames }: { manifest: VideoManifest; durationInFrames: number },
  signal?: AbortSignal,
): Promise<CollectedMedia> {
  const sounds = new Map<string, RenderAudioClip>();
  const footage = new Map<string, RenderVideoClip>();
  const starts: number[] = [];
  const ahead = new Set([0, ...allClipStartFrames(manifest)]);
  for (let frame = 0; frame < durationInFrames; frame = Math.min(...ahead)) {
    signal?.throwIfAborted();
    starts.push(frame);
    await window.setFrame(frame);
    const drawn = await window.collect();
    for (const sound of readSounds(drawn.audio, manifest)) sounds.set(sound.id, sound);
    for (const piece of readFootage(drawn.video, manifest)) footage.set(piece.id, piece);
    for (const start of Array.isArray(drawn.laterStarts) ? drawn.laterStarts : []) ahead.add(Number(start));
    for (const start of ahead) if (!(start > frame)) ahead.delete(start);
  }
  return { sounds: [...sounds.values()], footage: [...footage.values()], starts };
}
