/** What is done to a background picture once, before frames are composited over it. */
import { clamp } from "../../../shared/base/numbers.ts";
import { scaleOf } from "./compositor.ts";
import { clampUnit, gaussianBlur, MIN_SIGMA } from "./image-ops.ts";
import { perChannel, planeLike, type Colour, type Plane } from "./plane.ts";

/** Red, green and blue, from 0 to 1. */
export interface ColourStats {
  mean: [number, number, number];
  /** The population standard deviation. */
  std: [number, number, number];
}

/** Over the pixels whose weight is at least 0.5; a middle grey when there is none. */
export function colourStats(image: Colour, weight?: Plane): ColourStats {
  const stats = perChannel((channel) => {
    const { data } = image[channel];
    let [count, sum, squares] = [0, 0, 0];
    for (let i = 0; i < data.length; i++) {
      if (weight && weight.data[i]! < 0.5) continue;
      count++;
      sum += data[i]!;
      squares += data[i]! * data[i]!;
    }
    if (count === 0) return { mean: 0.5, std: 0.2 };
    const mean = sum / count;
    return { mean, std: Math.sqrt(Math.max(0, squares / count - mean * mean)) };
  });
  return {
    mean: perChannel((channel) => stats[channel].mean),
    std: perChannel((channel) => stats[channel].std),
  };
}

export function averageStats(list: readonly ColourStats[]): ColourStats | null {
  if (list.length === 0) return null;
  const average = (field: keyof ColourStats) =>
    perChannel((channel) => list.reduce((sum, stats) => sum + stats[field][channel], 0) / list.length);
  return { mean: average("mean"), std: average("std") };
}

/**
 * Pulls a picture's light towards the filmed room's, and softens it like a lens's depth of field. Returns the picture
 * itself when there is nothing to do.
 */
export function prepareBackground({
  image,
  room,
  depth,
  matchLight,
}: {
  image: Colour;
  room: ColourStats | null;
  depth: number;
  matchLight: number;
}): Colour {
  const strength = (matchLight / 100) * 0.6;
  const lit = room && strength > 0 ? matchColour(image, room, strength) : image;
  const sigma = (depth / 100) * 13 * scaleOf(image[0].height);
  return sigma < MIN_SIGMA ? lit : perChannel((channel) => gaussianBlur(lit[channel], sigma));
}

function matchColour(image: Colour, room: ColourStats, strength: number): Colour {
  const own = colourStats(image);
  return perChannel((channel) => {
    const [mean, std] = [own.mean[channel], own.std[channel]];
    const gain = clamp(std > 0.001 ? room.std[channel] / std : 1, 0.5, 2) ** (strength * 0.5);
    const target = mean + (room.mean[channel] - mean) * strength;
    const out = planeLike(image[channel]);
    const { data } = image[channel];
    for (let i = 0; i < data.length; i++) out.data[i] = clampUnit((data[i]! - mean) * gain + target);
    return out;
  });
}
