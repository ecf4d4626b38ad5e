import { z } from "zod";
import { listAllClips } from "../../../shared/schema/placements.ts";
import type { VideoManifest } from "../../../shared/schema/browser.ts";
import type { RenderAudioClip, RenderVideoClip } from "../../../shared/stage-protocol.ts";

/**
 * What the stage page says about sounds and footage comes from components, and ends up among ffmpeg's arguments.
 * So only records whose numbers are numbers get through.
 */

const name = z.string().max(500);
const source = z.string().max(100_000);
const frame = z.number().min(-1e9).max(1e9);
const seconds = z.number().min(0).max(1e7);

const soundRecord = z.object({
  id: name,
  src: source,
  startFromFrame: frame,
  durationInFrames: z.number().min(0).max(1e9).optional(),
  loop: z.boolean(),
  sceneId: name.optional(),
  volumePerFrame: z.array(z.number().min(0).max(1000)),
  mediaStartSeconds: seconds.optional(),
  mediaEndSeconds: seconds.optional(),
});

const footageRecord = z.object({
  id: name,
  src: source,
  startFromSeconds: seconds,
  endAtSeconds: seconds,
  startFromFrame: frame,
  playbackRate: z.number().min(0.01).max(100),
  muted: z.boolean(),
  volume: z.number().min(0).max(1000),
  sceneId: name.optional(),
});

export const readSounds = (value: unknown, manifest?: VideoManifest): RenderAudioClip[] =>
  readRecords(value, soundRecord, "a sound", manifest) as RenderAudioClip[];

export const readFootage = (value: unknown, manifest?: VideoManifest): RenderVideoClip[] =>
  readRecords(value, footageRecord, "footage", manifest) as RenderVideoClip[];

export const readStarts = (value: unknown): number[] =>
  Array.isArray(value) ? value.filter((start) => Number.isFinite(start)) : [];

function readRecords<Schema extends z.ZodType>(
  value: unknown,
  schema: Schema,
  kind: string,
  manifest: VideoManifest | undefined,
): z.infer<Schema>[] {
  const records: unknown[] = Array.isArray(value) ? value : [value];
  return records.map((record) => {
    const read = schema.safeParse(record);
    if (read.success) return read.data;
    const { sceneId } = (record ?? {}) as { sceneId?: unknown };
    const clip = manifest && listAllClips(manifest).find(({ id }) => id === sceneId);
    const field = String(read.error.issues[0]?.path[0] ?? "record");
    throw new Error(
      `${clip ? `The clip "${clip.title}"` : "A clip"} plays ${kind} with an invalid ${field}.`,
    );
  });
}
