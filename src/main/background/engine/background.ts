/** What goes behind the person: the blurred room, or a picture in the room's light. */
import fs from "node:fs";
import { fieldsOf } from "../../../shared/base/objects.ts";
import { readRegularText } from "../../workspace/index.ts";
import { compositeKey, matteKey, prepareToWrite, roomColourPath } from "../cache.ts";
import { untilCancelled } from "../cancellation.ts";
import { averageStats, type ColourStats } from "../pixels/background-picture.ts";
import type { WorkerPool } from "../pixels/pool.ts";
import type { Engine } from "./engine.ts";
import { decodeImage, readFrame } from "./frames.ts";
import type { BackgroundJob } from "./job.ts";

/** Returns a frame with the job's background. It takes over the buffers of frame and matte. */
export type Composite = (frame: Uint8Array, matte: Uint8Array) => Promise<Uint8Array>;

/** Runs a task that composites frames. The job's picture is prepared first, and stays with the workers meanwhile. */
export function withBackground<Result>(
  engine: Engine,
  job: BackgroundJob,
  task: (composite: Composite, pool: WorkerPool) => Promise<Result>,
): Promise<Result> {
  const { root, src, effect, info, signal } = job;
  const { mode, image, blur, feather, tighten, cleanColour, lightWrap, depth, matchLight } = effect;
  const size = { width: info.width, height: info.height };
  return engine.using(async (pool) => {
    const prepare = async (picture: string) => {
      const frame = await decodeImage(engine.images, job, picture, size, info.pixelAspect);
      const room = matchLight > 0 ? await roomColour(engine, job) : null;
      return untilCancelled(
        signal,
        pool.run("prepare", { frame, ...size, room, depth, matchLight }, [frame]),
      );
    };
    const key = mode !== "blur" && image ? compositeKey(root, src, effect) : null;
    using _picture = key && image ? await engine.pictures.hold(key, pool, () => prepare(image)) : null;
    const settings = { mode, blur, feather, tighten, cleanColour, lightWrap };
    return await task((frame, matte) => pool.composite({ key, frame, matte, ...size, settings }), pool);
  });
}

/** The colour of the filmed room, measured once in five frames and kept with the mattes. */
async function roomColour(engine: Engine, job: BackgroundJob): Promise<ColourStats | null> {
  const { root, src, effect, info, signal } = job;
  const key = matteKey(root, src, effect);
  const stored = readStats(roomColourPath(root, key));
  if (stored) return stored;
  const samples: ColourStats[] = [];
  await engine.withModel(job, async ({ size, infer }, pool) => {
    for (const position of [0.1, 0.3, 0.5, 0.7, 0.9]) {
      const frame = await readFrame(job, Math.floor(info.frames * position), size);
      if (!frame) continue;
      const alpha = await infer(frame);
      const measuring = pool.run("roomStats", { frame, alpha, ...size }, [frame, alpha.data]);
      samples.push(await untilCancelled(signal, measuring));
    }
  });
  const stats = averageStats(samples);
  if (stats) {
    const file = roomColourPath(root, key);
    prepareToWrite(root, file);
    fs.writeFileSync(file, JSON.stringify(stats)); // A torn one is measured again.
  }
  return stats;
}

/** Null for a file that is missing, damaged or of another shape. */
function readStats(file: string): ColourStats | null {
  const isColour = (value: unknown): value is ColourStats["mean"] =>
    Array.isArray(value) &&
    value.length === 3 &&
    value.every((one) => Number.isFinite(one) && one >= 0 && one <= 1);
  try {
    const { mean, std } = fieldsOf(JSON.parse(readRegularText(file)));
    return isColour(mean) && isColour(std) ? { mean, std } : null;
  } catch {
    return null;
  }
}
