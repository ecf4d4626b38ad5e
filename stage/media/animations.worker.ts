/** Decodes animated pictures. A page can only watch one play, by a clock of the browser's. */

/** A picture of an animation: which one it is, and its PNG file. */
export interface AnimationPicture {
  index: number;
  png: Blob;
}

interface Animation {
  decoder: ImageDecoder;
  /** When each picture ends, in microseconds from the start. */
  ends: number[];
  /** How often all of it plays; after that its last picture stays. */
  plays: number;
  latest?: AnimationPicture;
}

/** By address; null for pictures that don't move, and for what is none. */
const animations = new Map<string, Promise<Animation | null>>();

addEventListener("message", async ({ data, ports }: MessageEvent<{ address: string; seconds: number }>) => {
  const { address, seconds } = data;
  let animation = animations.get(address);
  if (!animation) animations.set(address, (animation = open(address).catch(() => null)));
  const opened = await animation;
  ports[0]!.postMessage(opened && (await pictureAt(opened, seconds * 1e6).catch(() => null)));
});

async function open(address: string): Promise<Animation | null> {
  const { body, headers } = await fetch(address);
  const decoder = new ImageDecoder({ data: body!, type: headers.get("Content-Type")! });
  await decoder.tracks.ready;
  const { animated, repetitionCount } = decoder.tracks.selectedTrack!;
  if (!animated) {
    decoder.close();
    return null;
  }
  await decoder.completed;
  const ends: number[] = [];
  while (ends.length < decoder.tracks.selectedTrack!.frameCount) {
    const { image } = await decoder.decode({ frameIndex: ends.length });
    // Like every browser: who asks for next to no time gets a tenth of a second.
    const duration = (image.duration ?? 0) > 10_000 ? image.duration! : 100_000;
    image.close();
    ends.push((ends.at(-1) ?? 0) + duration);
  }
  return { decoder, ends, plays: repetitionCount + 1 };
}

async function pictureAt(animation: Animation, time: number): Promise<AnimationPicture> {
  const { decoder, ends, plays, latest } = animation;
  const length = ends.at(-1)!;
  // A hair later: a frame at the very start of a picture shows it, however its time was rounded.
  const index = time < length * plays ? ends.findIndex((end) => end > (time + 1) % length) : ends.length - 1;
  if (latest?.index === index) return latest;
  const { image } = await decoder.decode({ frameIndex: index });
  const canvas = new OffscreenCanvas(image.displayWidth, image.displayHeight);
  canvas.getContext("2d")!.drawImage(image, 0, 0);
  image.close();
  return (animation.latest = { index, png: await canvas.convertToBlob() });
}
