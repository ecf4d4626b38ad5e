import type { WorkerPool } from "../pixels/pool.ts";
import type { PreparedPicture } from "../pixels/worker.ts";

/** One takes 25 MB at 1080 lines, and 100 MB at 4K. */
const KEPT_PICTURES = 4;

/** Background pictures that are ready for compositing, by composite key. They outlive the pool. */
export class PreparedPictures {
  readonly #pictures = new Map<string, { prepared: PreparedPicture; users: number }>();
  readonly #onForgotten: (key: string) => void;

  constructor(onForgotten: (key: string) => void) {
    this.#onForgotten = onForgotten;
  }

  /** Has the pool's workers hold a picture under its key, at least until the result is disposed of. */
  async hold(key: string, pool: WorkerPool, prepare: () => Promise<PreparedPicture>): Promise<Disposable> {
    const prepared = this.#pictures.get(key)?.prepared ?? (await prepare());
    const picture = this.#pictures.get(key) ?? { prepared, users: 0 };
    this.#pictures.set(key, picture);
    picture.users++;
    this.#forgetOldest();
    if (!pool.hasBackground(key)) pool.setBackground(key, picture.prepared);
    return {
      [Symbol.dispose]: () => {
        picture.users--;
        this.#forgetOldest();
      },
    };
  }

  #forgetOldest(): void {
    for (const [key, { users }] of this.#pictures) {
      if (this.#pictures.size <= KEPT_PICTURES || users > 0) continue;
      this.#pictures.delete(key);
      this.#onForgotten(key);
    }
  }
}
