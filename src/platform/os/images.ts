import sharp from "sharp";
import type { Images, RawImage } from "../contract.ts";

// It would remember files by their path and miss that one has changed.
sharp.cache(false);

export function createImages(): Images {
  return {
    async decode(source, { isSrgb = false, ...scale } = {}) {
      const picture = sharp(source, { ignoreIcc: isSrgb }).autoOrient().toColourspace("srgb").ensureAlpha();
      // With one side given, the other follows.
      if (scale.width || scale.height)
        picture.resize({ ...scale, fit: scale.width && scale.height ? "fill" : "inside" });
      const { data, info } = await picture.raw({ depth: "uchar" }).toBuffer({ resolveWithObject: true });
      return { pixels: data, width: info.width, height: info.height };
    },
    png: (image) => picture(image).png().toBuffer(),
    jpeg: (image, quality) => picture(image).jpeg({ quality }).toBuffer(),
  };
}

const picture = ({ pixels, width, height }: RawImage) =>
  sharp(pixels, { raw: { width, height, channels: (pixels.length / (width * height)) as 1 | 3 | 4 } });
