import { isSceneClip, type Clip, type Track } from "../schema/manifest.ts";

/** Changes clips at every depth. Tracks and scenes in which nothing changes stay the same objects. */
export function mapClips(tracks: Track[], change: (clip: Clip) => Clip): Track[] {
  return mapSharing(tracks, (track) => {
    const clips = mapSharing(track.clips, (clip) => {
      const changed = change(clip);
      if (!isSceneClip(changed)) return changed;
      const inside = mapClips(changed.tracks, change);
      return inside === changed.tracks ? changed : { ...changed, tracks: inside };
    });
    return clips === track.clips ? track : { ...track, clips };
  });
}

function mapSharing<T>(items: T[], change: (item: T) => T): T[] {
  const changed = items.map(change);
  return changed.some((item, index) => item !== items[index]) ? changed : items;
}
