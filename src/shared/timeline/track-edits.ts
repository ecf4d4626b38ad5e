import type { Track, VideoManifest } from "../schema/manifest.ts";
import { createUniqueClipId } from "./clip-edits.ts";

/** A track edit that was refused, with the reason for whoever asked for it; any other error is a fault. */
export class TrackEditError extends Error {
  override name = "TrackEditError";
}

/** Adds an empty track above the others. */
export function addTrack({
  manifest,
  id = createUniqueTrackId({ manifest }),
  title = id,
  description,
}: {
  manifest: VideoManifest;
  id?: string;
  title?: string;
  description?: string;
}): VideoManifest {
  if (manifest.tracks.some((track) => track.id === id)) throw new Error(`Track id "${id}" already exists`);
  const track: Track = { id, title, ...(description && { description }), clips: [] };
  return { ...manifest, tracks: [...manifest.tracks, track] };
}

const createUniqueTrackId = ({ manifest, base = "track" }: { manifest: VideoManifest; base?: string }) =>
  createUniqueClipId({ usedIds: new Set(manifest.tracks.map(({ id }) => id)), base });

export const cleanTrackTitle = (text: string) => text.replace(/\s+/g, " ").trim();

/** What isn't given stays; an empty description goes. */
export function editTrack({
  manifest,
  trackId,
  title,
  description,
}: {
  manifest: VideoManifest;
  trackId: string;
  title?: string;
  description?: string;
}): VideoManifest {
  const index = manifest.tracks.findIndex(({ id }) => id === trackId);
  const track = manifest.tracks[index];
  if (!track) throw new TrackEditError(`Unknown track "${trackId}"`);
  const edited = { ...track };
  if (title !== undefined) {
    edited.title = cleanTrackTitle(title);
    if (!edited.title) throw new TrackEditError("A track needs a title.");
  }
  if (description !== undefined) {
    edited.description = description.trim();
    if (!edited.description) delete edited.description;
  }
  return { ...manifest, tracks: manifest.tracks.with(index, edited) };
}

/** Why a track can't be deleted, or null. */
function trackDeleteBlocker({
  manifest,
  trackId,
}: {
  manifest: VideoManifest;
  trackId: string;
}): string | null {
  if (!manifest.tracks.some(({ id }) => id === trackId)) return `Unknown track "${trackId}"`;
  return manifest.tracks.length <= 1 ? "A video must keep at least one track." : null;
}

/** The track goes with all its clips. */
export function deleteTrack({
  manifest,
  trackId,
}: {
  manifest: VideoManifest;
  trackId: string;
}): VideoManifest {
  const blocker = trackDeleteBlocker({ manifest, trackId });
  if (blocker) throw new TrackEditError(blocker);
  const index = manifest.tracks.findIndex(({ id }) => id === trackId);
  return { ...manifest, tracks: manifest.tracks.toSpliced(index, 1) };
}
