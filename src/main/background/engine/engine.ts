import type { HiddenPages, Images, Size } from "../../../platform/contract.ts";
import { untilCancelled } from "../cancellation.ts";
import { mattingModel, ModelFiles } from "../matting/models.ts";
import { MattingSessions } from "../matting/sessions.ts";
import type { Plane } from "../pixels/plane.ts";
import { WorkerPool } from "../pixels/pool.ts";
import { decodeImage } from "./frames.ts";
import type { BackgroundJob } from "./job.ts";
import { PreparedPictures } from "./prepared-pictures.ts";

/** How long the session and the workers stay after their last use: a burst of stills finds them running. */
export const IDLE_CLOSE_MS = 90_000;

export interface EngineNeeds {
  hiddenPages: HiddenPages;
  images: Images;
  /** The folder of the app's own files, which takes the downloaded models. */
  userData: string;
  createPool?: () => WorkerPool;
}

/** The running model of a job's effect, with its plate. */
export interface Matter {
  /** The size of the frames that it takes and of the mattes that it returns. */
  size: Size;
  device: "gpu" | "cpu";
  infer(frame: Uint8Array): Promise<Plane>;
}

/** What all background work shares: the matting sessions, the worker pool and the prepared pictures. */
export class Engine {
  readonly models: ModelFiles;
  readonly images: Images;
  readonly pictures = new PreparedPictures((key) => this.#pool?.forgetBackground(key));
  readonly #sessions: MattingSessions;
  readonly #createPool: () => WorkerPool;
  #pool: WorkerPool | null = null;
  #users = 0;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor({ hiddenPages, images, userData, createPool = () => new WorkerPool() }: EngineNeeds) {
    this.models = new ModelFiles(userData);
    this.images = images;
    this.#sessions = new MattingSessions(this.models, hiddenPages);
    this.#createPool = createPool;
  }

  /** Runs a task with the worker pool. Nothing closes for being idle while one runs. */
  async using<Result>(task: (pool: WorkerPool) => Promise<Result>): Promise<Result> {
    this.#users++;
    clearTimeout(this.#idleTimer);
    try {
      return await task((this.#pool ??= this.#createPool()));
    } finally {
      if (--this.#users === 0)
        this.#idleTimer = setTimeout(() => void this.shutdown(), IDLE_CLOSE_MS).unref();
    }
  }

  /** Runs a task with the job's model, which is downloaded and started if need be. */
  withModel<Result>(job: BackgroundJob, task: (matter: Matter, pool: WorkerPool) => Promise<Result>) {
    return this.using(async (pool) => {
      const { effect, info, signal } = job;
      const model = mattingModel(effect.model);
      const size = model.inputSize(info.width, info.height);
      const plate = model.needsPlate ? await plateFor(this.images, job, size) : null;
      const onMessage = (message: string) => job.onProgress({ fraction: 0, message });
      return this.#sessions.use(model, { signal, onMessage }, (session) => {
        const infer = async (image: Uint8Array) => ({
          data: await untilCancelled(signal, session.infer({ image, plate, ...size })),
          ...size,
        });
        return task({ size, device: session.provider === "webgpu" ? "gpu" : "cpu", infer }, pool);
      });
    });
  }

  /** Closes the sessions and the pool, used or not. Resolves when no page or thread is left. */
  async shutdown(): Promise<void> {
    const pool = this.#pool;
    this.#pool = null;
    await Promise.all([this.#sessions.close(), pool?.close()]);
  }
}

function plateFor(images: Images, job: BackgroundJob, size: Size): Promise<Uint8Array> {
  if (job.effect.plate) return decodeImage(images, job, job.effect.plate, size);
  throw new Error(
    "This model needs a photo of the empty room. Choose one in Advanced, or use the Portrait model.",
  );
}
