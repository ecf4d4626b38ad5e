/** Single pictures out of footage. They are made at once, beside whatever the queue runs. */
import type { Size } from "../../../platform/contract.ts";
import { DEFAULT_MATTING_MODEL } from "../../../shared/background.ts";
import type { BackgroundStill } from "../../../shared/media/background-jobs.ts";
import { matteKey } from "../cache.ts";
import { mattingModel } from "../matting/models.ts";
import type { PlateSample } from "../pixels/empty-room.ts";
import type { Plane } from "../pixels/plane.ts";
import { withBackground } from "./background.ts";
import type { Engine } from "./engine.ts";
import { frameAt, rawImage, readFrame, requireFrame } from "./frames.ts";
import type { BackgroundJob, Footage } from "./job.ts";
import { MatteReader } from "./mattes.ts";

const PLATE_SAMPLES = 40;
const PLATE_SIDE = 1920;
const REFERENCE_SIDE = 1280;

/** A size whose longer side is at most `side`. */
function fitWithin({ width, height }: Size, side: number, smallest = 1): Size {
  const scale = Math.min(1, side / Math.max(width, height));
  const fit = (length: number) => Math.max(smallest, Math.round(length * scale));
  return { width: fit(width), height: fit(height) };
}

/** One moment with its new background, as it was filmed, and as its matte. */
export async function renderStill(
  engine: Engine,
  job: BackgroundJob,
  seconds: number,
): Promise<BackgroundStill> {
  const size = { width: job.info.width, height: job.info.height };
  const jpeg = async (bytes: Uint8Array) => {
    const encoded = await engine.images.jpeg(await rawImage(bytes, size), 92);
    return `data:image/jpeg;base64,${encoded.toBase64()}`;
  };
  const index = frameAt(job.info, seconds);
  const [frame, cached] = await Promise.all([requireFrame(job, index, size), cachedMatte(job, index)]);
  return withBackground(engine, job, async (composite, pool) => {
    const refined = async () =>
      pool.refine({ alpha: await quickMatte(engine, job, seconds), frame: new Uint8Array(frame), ...size });
    const matteBytes = cached ?? (await refined());
    const [image, original, matte] = await Promise.all([
      composite(new Uint8Array(frame), new Uint8Array(matteBytes)).then(jpeg),
      jpeg(frame),
      jpeg(matteBytes),
    ]);
    return { image, original, matte, ...size, exact: cached !== null };
  });
}

async function cachedMatte(job: BackgroundJob, index: number): Promise<Uint8Array | null> {
  using mattes = new MatteReader(job, matteKey(job.root, job.src, job.effect), index);
  return await mattes.read().catch(() => null);
}

/** The model's own matte of one moment, at the model's size and not steadied. */
const quickMatte = (engine: Engine, job: BackgroundJob, seconds: number): Promise<Plane> =>
  engine.withModel(job, async ({ size, infer }) =>
    infer(await requireFrame(job, frameAt(job.info, seconds), size)),
  );

/** Returns one moment as a PNG. */
export async function extractFrame(engine: Engine, footage: Footage, seconds: number): Promise<Uint8Array> {
  const { info } = footage;
  return engine.images.png(await rawImage(await requireFrame(footage, frameAt(info, seconds), info), info));
}

/** Returns one moment as a JPEG with the person painted out: an image model is to see the room, and nobody in it. */
export async function referenceFrame(
  engine: Engine,
  job: BackgroundJob,
  seconds: number,
): Promise<Uint8Array> {
  const alpha = await quickMatte(engine, job, seconds);
  const size = fitWithin(shownSize(job), REFERENCE_SIDE, 16);
  const frame = await requireFrame(job, frameAt(job.info, seconds), size);
  const room = await engine.using((pool) => pool.run("paintOut", { frame, alpha, ...size }, [frame]));
  return engine.images.jpeg(await rawImage(room, size), 88);
}

/** The footage's size in square pixels. */
export const shownSize = ({ info }: Footage): Size => ({
  width: Math.round(info.width * info.pixelAspect),
  height: info.height,
});

/**
 * Works out the empty room from footage in which the person moves. `coverage` is the share of it that was seen;
 * with too little there is no `png`.
 */
export function buildPlate(
  engine: Engine,
  job: BackgroundJob,
): Promise<{ coverage: number; png: Uint8Array | null }> {
  const { effect, info } = job;
  const model = mattingModel(effect.model).needsPlate ? DEFAULT_MATTING_MODEL : effect.model;
  const size = fitWithin(info, PLATE_SIDE);
  return engine.withModel({ ...job, effect: { ...effect, model } }, async (matter, pool) => {
    const sampleAt = async (index: number): Promise<PlateSample | null> => {
      const [frame, small] = await Promise.all([
        readFrame(job, index, size),
        readFrame(job, index, matter.size),
      ]);
      if (!frame || !small) return null;
      const alpha = await matter.infer(small);
      return { frame, free: await pool.run("freeMask", { alpha, ...size }, [alpha.data]) };
    };
    const samples: PlateSample[] = [];
    // Short footage has the same frame sampled more than once.
    const byIndex = new Map<number, PlateSample | null>();
    for (let k = 0; k < PLATE_SAMPLES; k++) {
      job.onProgress({ fraction: k / PLATE_SAMPLES, message: "Looking for the empty room" });
      const index = Math.floor(((k + 0.5) / PLATE_SAMPLES) * info.frames);
      if (!byIndex.has(index)) byIndex.set(index, await sampleAt(index));
      const sample = byIndex.get(index);
      if (sample) samples.push(sample);
    }
    const buffers = [...new Set(samples)].flatMap(({ frame, free }) => [frame, free]);
    const { coverage, plate } = await pool.run("plate", { samples, ...size }, buffers);
    return { coverage, png: plate && (await engine.images.png(await rawImage(plate, size))) };
  });
}
