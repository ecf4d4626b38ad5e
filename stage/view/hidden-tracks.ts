import { isSceneClip, type Clip, type Track, type VideoManifest } from "../../src/shared/schema/manifest.ts";

/**
 * The manifest without what the tracks with these keys hold. Their places stay, and with them the players and the
 * state of the tracks above. Whatever holds no hidden track stays the same object. Lengths of scenes don't change.
 */
export function withoutHiddenTracks({
  manifest,
  hidden,
}: {
  manifest: VideoManifest;
  hidden: Iterable<string>;
}): VideoManifest {
  const keys = new Set(hidden);
  if (keys.size === 0) return manifest;
  const tracks = visibleTracks(manifest.tracks, "", keys);
  return tracks === manifest.tracks ? manifest : { ...manifest, tracks };
}

/** A track's key is its id behind those of the scenes around it. */
function visibleTracks(tracks: Track[], path: string, hidden: ReadonlySet<string>): Track[] {
  return changed(
    tracks,
    tracks.map((track) => {
      if (hidden.has(path + track.id)) return { ...track, clips: [] };
      const clips = changed(
        track.clips,
        track.clips.map((clip): Clip => {
          if (!isSceneClip(clip)) return clip;
          const inside = visibleTracks(clip.tracks, `${path}${clip.id}/`, hidden);
          return inside === clip.tracks ? clip : { ...clip, tracks: inside };
        }),
      );
      return clips === track.clips ? track : { ...track, clips };
    }),
  );
}

const changed = <Item>(before: Item[], after: Item[]): Item[] =>
  before.every((item, index) => item === after[index]) ? before : after;
