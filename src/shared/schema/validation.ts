import { z } from "zod";
import { errorText } from "../base/errors.ts";
import { isPlainObject } from "../base/objects.ts";
import { isSceneClip } from "./manifest.ts";
import type { Clip, Track, VideoFormat, VideoManifest } from "./manifest.ts";
import {
  listAllClips,
  listClips,
  mergeClipProps,
  sceneIntrinsicDurationInFrames,
  walkClips,
} from "./placements.ts";

// Keys that a schema doesn't name are accepted and left out of the result.

const text = z.string().min(1);

const formatSchema: z.ZodType<VideoFormat> = z.object({
  id: text,
  aspectRatio: text,
  width: z.int().positive(),
  height: z.int().positive(),
});

const trackSchema: z.ZodType<Track> = z.object({
  id: text,
  title: text.optional(),
  description: text.optional(),
  clips: z.lazy(() => z.array(clipSchema)),
});

const clipBase = {
  id: text,
  title: text,
  props: z.record(z.string(), z.unknown()).optional(),
  durationInFrames: z.int().positive(),
  gapBeforeFrames: z.int().nonnegative().default(0),
};

const componentClipSchema = z.object({ ...clipBase, type: z.literal("component"), component: text });
const sceneClipSchema = z.object({ ...clipBase, type: z.literal("scene"), tracks: z.array(trackSchema) });

const clipSchema: z.ZodType<Clip> = z.discriminatedUnion("type", [componentClipSchema, sceneClipSchema]);

const settings = {
  title: text,
  fps: z.number().positive().default(30),
  formats: z.array(formatSchema).min(1),
};

export const videoManifestSchema: z.ZodType<VideoManifest> = z.object({
  schemaVersion: z.literal(4),
  slug: text,
  ...settings,
  assetsRoot: z.string().default("."),
  tracks: z.array(trackSchema).min(1),
});

/** Throws when the value doesn't fit the schema; applies no other rule. */
export const parseVideoManifest = (raw: unknown): VideoManifest => videoManifestSchema.parse(raw);

/** What a `video.json` says beside its timeline, each as far as it is valid by itself: the timeline may be broken. */
export const parseVideoSettings = (raw: Record<string, unknown>) => ({
  title: settings.title.safeParse(raw.title).data,
  fps: settings.fps.safeParse(raw.fps).data ?? 30,
  formats: settings.formats.safeParse(raw.formats).data ?? [],
});

/** A problem as "tracks.0.clips.2.title: <message>". */
export const issueLine = ({ path, message }: { path: PropertyKey[]; message: string }) =>
  `${path.length > 0 ? path.map(String).join(".") : "(root)"}: ${message}`;

export const NO_CLIP = "At least one track must contain a clip";

export type ManifestCheck = { ok: true; manifest: VideoManifest } | { ok: false; errors: string[] };

interface CheckOptions {
  /** Lets a video pass that has no clip yet. */
  allowEmpty?: boolean;
  /** Adds what only the disk tells. */
  missingFiles?: (manifest: VideoManifest) => string[];
}

/** Whether the content of a `video.json` can be shown. Never throws, whatever it is. */
export function checkManifest(raw: unknown, options: CheckOptions = {}): ManifestCheck {
  try {
    return check(raw, options);
  } catch (error) {
    // Scenes within scenes without end, for one.
    return { ok: false, errors: [issueLine({ path: [], message: errorText(error) })] };
  }
}

/** Each step answers alone: the later ones would only repeat its problem. */
function check(raw: unknown, { allowEmpty = false, missingFiles = () => [] }: CheckOptions): ManifestCheck {
  const parsed = videoManifestSchema.safeParse(raw);
  if (allowEmpty && parsed.success && listAllClips(parsed.data).length === 0) {
    return { ok: true, manifest: parsed.data };
  }
  const legacy = legacyManifestErrors(raw);
  if (legacy.length > 0) return { ok: false, errors: legacy };
  if (!parsed.success) return { ok: false, errors: parsed.error.issues.map(issueLine) };
  const manifest = parsed.data;
  const errors = [
    ...validateUniqueClipIds(manifest),
    ...validateSceneDurations(manifest),
    ...(listClips(manifest).length > 0 ? [] : [NO_CLIP]),
    ...missingFiles(manifest),
  ];
  return errors.length > 0 ? { ok: false, errors } : { ok: true, manifest };
}

export function validateUniqueClipIds(manifest: VideoManifest): string[] {
  const firstTrack = new Map<string, string>();
  const errors: string[] = [];
  const visit = ({ clip, trackId }: { clip: Clip; trackId: string }) => {
    const first = firstTrack.get(clip.id);
    if (first === undefined) firstTrack.set(clip.id, trackId);
    else errors.push(`Clip id "${clip.id}" is duplicated on tracks "${first}" and "${trackId}"`);
  };
  walkClips({ tracks: manifest.tracks, visit });
  return errors;
}

export function validateSceneDurations(manifest: VideoManifest): string[] {
  const errors: string[] = [];
  const visit = ({ clip }: { clip: Clip }) => {
    if (!isSceneClip(clip)) return;
    const intrinsic = sceneIntrinsicDurationInFrames({ scene: clip });
    if (clip.durationInFrames <= intrinsic) return;
    errors.push(
      `Scene "${clip.id}" durationInFrames ${clip.durationInFrames} exceeds intrinsic length ${intrinsic}`,
    );
  };
  walkClips({ tracks: manifest.tracks, visit });
  return errors;
}

// ── Older layouts ───────────────────────────────────────────────────────────────────────────────────────────

/** Whether an object with a key `scenes` is anywhere in the value. */
function clipHasScenesKey(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(clipHasScenesKey);
  return (
    isPlainObject(value) && (Object.hasOwn(value, "scenes") || Object.values(value).some(clipHasScenesKey))
  );
}

/** What an older file has to change, read from its raw JSON. Props are searched like clips. */
function legacyManifestErrors(raw: unknown): string[] {
  if (!isPlainObject(raw)) return [];
  const errors: string[] = [];
  if (raw.schemaVersion === 2) {
    errors.push(
      'schemaVersion 2 is no longer supported. Bump to 4, rename tracks[].scenes to tracks[].clips, set type: "component", and remove transitionIn. Use overlapping tracks and in-scene fades instead.',
    );
  }
  if (raw.schemaVersion === 3) {
    errors.push(
      'schemaVersion 3 is no longer supported. Bump to 4: rename tracks[].scenes to tracks[].clips, replace visualType with type ("component" or "scene"), and drop visualType.',
    );
  }
  if (clipHasScenesKey(raw.tracks)) {
    errors.push(
      'tracks[].scenes was renamed to tracks[].clips in schemaVersion 4. Nested scenes use type: "scene" with their own tracks.',
    );
  }
  collectLegacyKeys(raw.tracks, errors);
  return errors;
}

function collectLegacyKeys(value: unknown, errors: string[]): void {
  if (isPlainObject(value)) {
    const id = value.id === undefined ? "?" : String(value.id);
    if (Object.hasOwn(value, "transitionIn")) {
      errors.push(
        `Clip "${id}" has transitionIn, which was removed in schemaVersion 3. Use overlapping tracks and fade motion inside the component.`,
      );
    }
    if (Object.hasOwn(value, "visualType")) {
      errors.push(
        `Clip "${id}" has visualType, which was replaced by type in schemaVersion 4 (use "component" or "scene").`,
      );
    }
  }
  if (typeof value === "object" && value !== null) {
    for (const inner of Object.values(value)) collectLegacyKeys(inner, errors);
  }
}

// ── Files that clips name ───────────────────────────────────────────────────────────────────────────────────

/** The component files that the video is drawn with, each once. */
export function collectComponentPaths(manifest: VideoManifest): string[] {
  const paths = new Set<string>();
  const visit = ({ clip }: { clip: Clip }) => {
    if (!isSceneClip(clip)) paths.add(clip.component);
  };
  walkClips({ tracks: manifest.tracks, visit });
  return [...paths];
}

const AUDIO_EXT = /\.(mp3|wav|m4a|aac)$/i;

/** Appends every audio path in the value, whatever its key and depth. */
function collectAudioPropPaths({ value, out }: { value: unknown; out: string[] }): void {
  if (typeof value === "string") {
    if (AUDIO_EXT.test(value)) out.push(value);
  } else if (typeof value === "object" && value !== null) {
    for (const inner of Object.values(value)) collectAudioPropPaths({ value: inner, out });
  }
}

/** The audio files that clips play, each once. */
export function listRequiredAudioAssets(manifest: VideoManifest): string[] {
  const out: string[] = [];
  walkClips({
    tracks: manifest.tracks,
    visit: ({ clip, ancestors }) =>
      collectAudioPropPaths({
        value: isSceneClip(clip) ? clip.props : mergeClipProps({ ancestors, clip }),
        out,
      }),
  });
  return [...new Set(out)];
}
