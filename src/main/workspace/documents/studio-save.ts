/**
 * Writes what the Video tab edited into `video.json`. The edited timeline decides which tracks and clips there
 * are, in which order and how long. Everything else stays as the file has it: the video's settings, keys that
 * only other programs know, and the props of clips that the user didn't touch.
 */
import { errorText } from "../../../shared/base/errors.ts";
import { asPlainObject } from "../../../shared/base/objects.ts";
import {
  checkManifest,
  isSceneClip,
  issueLine,
  listAllClips,
  listClips,
  NO_CLIP,
  validateUniqueClipIds,
  videoManifestSchema,
} from "../../../shared/schema/index.ts";
import type { Clip, Track, VideoManifest } from "../../../shared/schema/index.ts";
import type { StudioChanges, StudioSaveResult } from "../../../shared/studio-protocol.ts";
import { componentPathsEqual, propsText, timelineStructureEqual } from "../../../shared/timeline/index.ts";
import { readRegularJson } from "../../../shared/workspace/regular-file.ts";
import { writeFile } from "../write-file.ts";
import type { Json } from "./video-file.ts";

/** Changes that can't be saved, with every reason. */
class Refused extends Error {
  readonly errors: string[];

  constructor(...errors: string[]) {
    super(errors.join("\n"));
    this.errors = errors;
  }
}

/** Others have changed the file since. */
const CHANGED = "The video has changed meanwhile.";

export function saveStudioChangesToManifestFile({
  manifestPath,
  timeline,
  overrides = {},
  base,
}: { manifestPath: string } & StudioChanges): StudioSaveResult {
  if (!timeline && Object.keys(overrides).length === 0) return { ok: false, errors: ["No changes to save"] };
  try {
    const manifest = base && parseOrRefuse(readStored(manifestPath));
    if (manifest && isOverwriting({ base, timeline, overrides }, manifest)) {
      return { ok: false, errors: [CHANGED], manifest };
    }
    if (!timeline) return saveScenePropsToManifestFile({ manifestPath, overrides });
    saveTimeline(manifestPath, timeline, overrides);
    return { ok: true };
  } catch (error) {
    return { ok: false, errors: error instanceof Refused ? error.errors : [errorText(error)] };
  }
}

/** Whether the changes would replace something that isn't any more as it was when it was edited. */
function isOverwriting(
  { base, timeline, overrides }: { base: VideoManifest; timeline?: VideoManifest; overrides: Json },
  file: VideoManifest,
): boolean {
  const before = clipsById(base);
  const now = clipsById(file);
  const kept = timeline ? clipsById(timeline) : before;
  const replaced = [...Object.keys(overrides), ...before.keys().filter((id) => !kept.has(id))];
  const isSame = (id: string) =>
    before.has(id) === now.has(id) && propsText(before.get(id)) === propsText(now.get(id));
  if (!replaced.every(isSame)) return true;
  if (!timeline) return false;
  const sides = { left: base, right: file };
  return base.title !== file.title || !timelineStructureEqual(sides) || !componentPathsEqual(sides);
}

const clipsById = (manifest: VideoManifest) => new Map(listAllClips(manifest).map((clip) => [clip.id, clip]));

/** Saves props alone. Throws when the file can't be written. */
function saveScenePropsToManifestFile({
  manifestPath,
  overrides,
}: {
  manifestPath: string;
  overrides: Record<string, Json>;
}): StudioSaveResult {
  try {
    saveProps(manifestPath, overrides);
    return { ok: true };
  } catch (error) {
    if (error instanceof Refused) return { ok: false, errors: error.errors };
    throw error;
  }
}

/** Clip id → its complete new props. A map, so that an id like "__proto__" is one like any other. */
type Overrides = ReadonlyMap<string, Json>;

const cloneOverrides = (overrides: Record<string, unknown>): Overrides =>
  new Map(Object.entries(overrides).map(([id, props]) => [id, cloneJsonProps(id, props)]));

function cloneJsonProps(id: string, props: unknown): Json {
  let copy: unknown = null;
  try {
    if (asPlainObject(props)) copy = JSON.parse(JSON.stringify(props));
  } catch {
    throw new Refused(`Props for scene "${id}" are not JSON-serialisable`);
  }
  if (!asPlainObject(copy)) throw new Refused(`Props for scene "${id}" must be a JSON object`);
  return copy as Json;
}

const unknownClip = (id: string) => `Unknown scene id "${id}"`;

// ── The file ────────────────────────────────────────────────────────────────────────────────────────────────

type StoredManifest = Json & { tracks: unknown[] };

function readStored(manifestPath: string): StoredManifest {
  let raw: unknown;
  try {
    raw = readRegularJson(manifestPath);
  } catch (error) {
    throw new Refused(`Could not read video.json: ${errorText(error)}`);
  }
  const stored = asPlainObject(raw);
  if (!stored) throw new Refused("video.json must be an object");
  if (!Array.isArray(stored.tracks)) throw new Refused("video.json is missing a tracks array");
  return stored as StoredManifest;
}

/** A video that can be shown stays one. */
function replaceStored(manifestPath: string, stored: StoredManifest, changes: Json): void {
  const manifest = { ...stored, ...changes };
  parseOrRefuse(manifest);
  const check = checkManifest(manifest, { allowEmpty: true });
  if (!check.ok && checkManifest(stored, { allowEmpty: true }).ok) throw new Refused(...check.errors);
  writeFile(manifestPath, `${JSON.stringify(manifest, null, 2)}\n`);
}

function parseOrRefuse(manifest: unknown): VideoManifest {
  const parsed = videoManifestSchema.safeParse(manifest);
  if (!parsed.success) throw new Refused(...parsed.error.issues.map(issueLine));
  return parsed.data;
}

/** A track's clips; older files name them `scenes`. */
function storedClips(track: Json): unknown[] | null {
  if (Array.isArray(track.clips)) return track.clips;
  return Array.isArray(track.scenes) ? track.scenes : null;
}

// ── Props alone ─────────────────────────────────────────────────────────────────────────────────────────────

function saveProps(manifestPath: string, overrides: Record<string, unknown>): void {
  const props = cloneOverrides(overrides);
  if (props.size === 0) throw new Refused("No prop changes to save");
  const stored = readStored(manifestPath);
  const found = new Set<string>();
  const tracks = stored.tracks.map((track) => withProps(track, props, found));
  const missing = [...props.keys()].filter((id) => !found.has(id));
  if (missing.length > 0) throw new Refused(...missing.map(unknownClip));
  replaceStored(manifestPath, stored, { tracks });
}

function withProps(value: unknown, overrides: Overrides, found: Set<string>): unknown {
  const track = asPlainObject(value);
  const clips = track && storedClips(track);
  if (!clips) return value;
  const changed: Json = { ...track };
  changed.clips = clips.map((entry) => {
    const clip = asPlainObject(entry);
    if (typeof clip?.id !== "string") return entry;
    const props = overrides.get(clip.id);
    if (props) found.add(clip.id);
    return {
      ...clip,
      ...(props && { props }),
      ...(Array.isArray(clip.tracks) && {
        tracks: clip.tracks.map((inner) => withProps(inner, overrides, found)),
      }),
    };
  });
  delete changed.scenes;
  return changed;
}

// ── An edited timeline ──────────────────────────────────────────────────────────────────────────────────────

function saveTimeline(manifestPath: string, edited: VideoManifest, overrides: Record<string, unknown>): void {
  const props = cloneOverrides(overrides);
  const timeline = parseOrRefuse(edited);
  const stored = readStored(manifestPath);
  const clips = indexFileClips(stored.tracks);
  const errors = validateUniqueClipIds(timeline);
  // A video that was begun blank has none yet.
  if (listClips(timeline).length === 0 && clips.size > 0) errors.push(NO_CLIP);
  if (errors.length > 0) throw new Refused(...errors);

  const tracks = mergeTracks(timeline.tracks, stored.tracks, { clips, overrides: props });
  const ids = new Set(listAllClips(timeline).map((clip) => clip.id));
  const unknown = [...props.keys()].find((id) => !ids.has(id));
  if (unknown !== undefined) throw new Refused(unknownClip(unknown));
  replaceStored(manifestPath, stored, { title: timeline.title, tracks });
}

interface Merge {
  /** Every clip of the file at every depth, so that one keeps its stored form wherever it was moved. */
  clips: ReadonlyMap<string, Json>;
  overrides: Overrides;
}

function indexFileClips(tracks: unknown, clips = new Map<string, Json>()): Map<string, Json> {
  for (const track of Array.isArray(tracks) ? tracks : []) {
    for (const entry of storedClips(asPlainObject(track) ?? {}) ?? []) {
      const clip = asPlainObject(entry);
      if (typeof clip?.id !== "string") continue;
      clips.set(clip.id, clip);
      indexFileClips(clip.tracks, clips);
    }
  }
  return clips;
}

function indexFileTracks(tracks: unknown): Map<unknown, Json> {
  const objects = (Array.isArray(tracks) ? tracks : []).map(asPlainObject).filter((track) => track !== null);
  return new Map(objects.map((track) => [track.id, track]));
}

/** `stored` is the list of tracks that the file has at this level. */
function mergeTracks(edited: Track[], stored: unknown, merge: Merge): Json[] {
  const storedTracks = indexFileTracks(stored);
  return edited.map((track) => mergeTrackOnDisk(track, storedTracks.get(track.id), merge));
}

function mergeTrackOnDisk(edited: Track, stored: Json | undefined, merge: Merge): Json {
  const track: Json = stored ? { ...stored } : { id: edited.id };
  setOrRemove(track, "title", edited.title);
  setOrRemove(track, "description", edited.description);
  track.clips = edited.clips.map((clip) => {
    const storedClip = merge.clips.get(clip.id);
    return storedClip ? mergeClipOnDisk(clip, storedClip, merge) : newClip(clip, merge);
  });
  delete track.scenes;
  return track;
}

function mergeClipOnDisk(edited: Clip, stored: Json, merge: Merge): Json {
  const clip: Json = {
    ...stored,
    title: edited.title,
    type: edited.type,
    durationInFrames: edited.durationInFrames,
  };
  setOrRemove(clip, "gapBeforeFrames", edited.gapBeforeFrames);
  const props = merge.overrides.get(edited.id);
  if (props) clip.props = props;
  if (isSceneClip(edited)) {
    clip.tracks = mergeTracks(edited.tracks, stored.tracks, merge);
    delete clip.component;
  } else {
    clip.component = edited.component;
    delete clip.tracks;
  }
  return clip;
}

function newClip(clip: Clip, merge: Merge): Json {
  const props = merge.overrides.get(clip.id) ?? clip.props;
  return {
    id: clip.id,
    title: clip.title,
    type: clip.type,
    ...(!isSceneClip(clip) && { component: clip.component }),
    durationInFrames: clip.durationInFrames,
    ...(clip.gapBeforeFrames && { gapBeforeFrames: clip.gapBeforeFrames }),
    ...(props && { props }),
    ...(isSceneClip(clip) && { tracks: mergeTracks(clip.tracks, [], merge) }),
  };
}

function setOrRemove(object: Json, key: string, value: unknown): void {
  if (value) object[key] = value;
  else delete object[key];
}
