import { createHash } from "node:crypto";

/** So many previews are remembered of each kind. */
const LIMIT = 400;
/** Raised when previews are made otherwise, so that no older one counts. */
const PREVIEW_VERSION = 3;

/** Names all that a preview depends on. */
export const previewKey = (content: object): string =>
  createHash("sha1")
    .update(JSON.stringify({ v: PREVIEW_VERSION, ...content }))
    .digest("hex");

/** The previews that were stored last, by their keys. */
export class RecentPreviews<Preview> {
  readonly #previews = new Map<string, Preview>();

  get(key: string): Preview | undefined {
    return this.#previews.get(key);
  }

  remember(key: string, preview: Preview): void {
    this.#previews.delete(key);
    this.#previews.set(key, preview);
    const [oldest] = this.#previews.keys();
    if (this.#previews.size > LIMIT) this.#previews.delete(oldest!);
  }
}
