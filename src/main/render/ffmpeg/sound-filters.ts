import { clamp } from "../../../shared/base/numbers.ts";

/** A filter that fills the time before a file's sound begins, and gaps in it, with silence: else the rest comes early. */
export const KEEP_TIMES = "aresample=async=1:first_pts=0";

/** Filters that begin a sound later. From version 7 on, `adelay` may give the silence no times: then later filters drop it. */
export function delay(seconds: number): string[] {
  const milliseconds = Math.round(seconds * 1000);
  return milliseconds > 0 ? [`adelay=${milliseconds}:all=1`, "asetpts=N/SR/TB"] : [];
}

/** Filters that play a sound faster or slower. One halves or doubles the speed at most: beyond, it would skip sound. */
export function tempo(rate: number): string[] {
  if (rate === 1) return [];
  const step = clamp(rate, 0.5, 2);
  return [`atempo=${step}`, ...tempo(rate / step)];
}
