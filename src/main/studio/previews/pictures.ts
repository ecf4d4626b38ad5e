import type { Size } from "../../../platform/contract.ts";
import { desktop, type RenderWindow } from "../../render/index.ts";

/** No brighter, or no more opaque, than this counts as nothing. From 0 to 255. */
const BLANK_LEVEL = 10;
/** Large enough to tell pictures apart. */
const GLANCE: Size = { width: 32, height: 18 };

/** What the window shows, in about twice the height in which it is going to be seen. */
export const captureSmall = (window: RenderWindow, format: Size, height: number): Promise<Uint8Array> =>
  window.capture("png", { scale: Math.min(1, (2 * height) / format.height) });

/** A few pixels of a picture: red, green, blue and alpha, a byte each. */
export async function glance(picture: Uint8Array): Promise<Uint8Array> {
  return (await desktop().images.decode(picture, GLANCE)).pixels;
}

/** Whether there is nothing to see, by the colours or by how see-through they are. */
export const isBlank = (pixels: Uint8Array, by: "colour" | "alpha"): boolean =>
  pixels.every((level, index) => level < BLANK_LEVEL || (index % 4 === 3) !== (by === "alpha"));

/** As an address that holds the picture itself. */
export async function pictureUrl(picture: Uint8Array, height: number, type: "png" | "jpeg"): Promise<string> {
  const { images } = desktop();
  const small = await images.decode(picture, { height });
  const bytes = await (type === "png" ? images.png(small) : images.jpeg(small, 72));
  return `data:image/${type};base64,${Buffer.from(bytes).toString("base64")}`;
}
