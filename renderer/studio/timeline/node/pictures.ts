import { Listeners } from "../../../../src/shared/base/listeners.ts";
import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";

type Sample = NodePreview["frames"][number];

/** Decoded pictures that are kept though nothing shows them. One takes about 40 kB. */
const KEPT = 1200;
/** What was drawn within so many milliseconds is still on the screen. */
const IN_USE_MS = 2000;
/** Those who show pictures hear of new ones no more often than this. Milliseconds. */
const TELL_MS = 60;
/** Decoded at a time: the rest of the page wants to get on, too. */
const AT_ONCE = 8;

interface Picture {
  /** Until it is decoded there is none. */
  bitmap?: ImageBitmap;
  usedAt: number;
}

/**
 * The sampled pictures of clips, ready to be drawn. They are decoded when they are first wanted, which takes a moment;
 * whoever listens hears of it.
 */
class Pictures {
  /** By address, the least recently used first. */
  readonly #pictures = new Map<string, Picture>();
  readonly #wanted: string[] = [];
  readonly #listeners = new Listeners();
  #decoding = 0;
  #telling: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#listeners.subscribe;

  /**
   * The sample nearest to a frame. While it isn't ready, and for a drawing that only lasts a moment, the nearest that
   * is ready takes its place.
   */
  nearest(samples: readonly Sample[], frame: number, isForMoment: boolean): ImageBitmap | undefined {
    const wanted = nearestSample(samples, frame, () => true)!;
    const ready = this.#get(wanted.url);
    if (ready) return ready;
    const other = nearestSample(samples, frame, ({ url }) => this.#pictures.get(url)?.bitmap !== undefined);
    if (!isForMoment || !other) this.#want(wanted.url);
    return other && this.#get(other.url);
  }

  #get(url: string): ImageBitmap | undefined {
    const picture = this.#pictures.get(url);
    if (!picture) return undefined;
    picture.usedAt = performance.now();
    this.#pictures.delete(url);
    this.#pictures.set(url, picture);
    return picture.bitmap;
  }

  #want(url: string): void {
    if (this.#pictures.has(url)) return;
    this.#pictures.set(url, { usedAt: performance.now() });
    this.#wanted.push(url);
    this.#decodeNext();
  }

  #decodeNext(): void {
    while (this.#decoding < AT_ONCE && this.#wanted.length > 0) {
      // What is wanted now matters more than what was wanted while the view passed by.
      const url = this.#wanted.pop()!;
      this.#decoding++;
      void decode(url).then((bitmap) => {
        this.#decoding--;
        const picture = this.#pictures.get(url);
        if (picture) picture.bitmap = bitmap;
        this.#dropUnused();
        this.#decodeNext();
        this.#notifySoon();
      });
    }
  }

  #notifySoon(): void {
    if (this.#telling) return;
    this.#telling = setTimeout(() => {
      this.#telling = undefined;
      this.#listeners.emit();
    }, TELL_MS);
  }

  #dropUnused(): void {
    const used = performance.now() - IN_USE_MS;
    for (const [url, { bitmap, usedAt }] of this.#pictures) {
      if (this.#pictures.size <= KEPT || usedAt > used) return;
      bitmap?.close();
      this.#pictures.delete(url);
    }
  }
}

/** One for the page: a clip looks the same wherever it is shown. */
export const pictures = new Pictures();

/** Nothing for an address that holds no picture. */
async function decode(url: string): Promise<ImageBitmap | undefined> {
  try {
    return await createImageBitmap(await (await fetch(url)).blob());
  } catch {
    return undefined;
  }
}

/** Samples are in rising order. Of two that are equally near, the earlier one is taken. */
function nearestSample(
  samples: readonly Sample[],
  frame: number,
  accepts: (sample: Sample) => boolean,
): Sample | undefined {
  let nearest: Sample | undefined;
  for (const sample of samples) {
    if (!accepts(sample)) continue;
    if (nearest && Math.abs(sample.frame - frame) >= Math.abs(nearest.frame - frame)) break;
    nearest = sample;
  }
  return nearest;
}
