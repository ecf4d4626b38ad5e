import { twoDigits } from "../../../../src/shared/base/times.ts";

/** A length as minutes and, behind a point, seconds: 90 is "1.30". */
export function formatMinutes({ seconds }: { seconds: number | null | undefined }): string {
  if (!seconds || seconds < 0) return "";
  const whole = Math.round(seconds);
  const minutes = Math.floor(whole / 60);
  return whole % 60 === 0 ? String(minutes) : `${minutes}.${twoDigits(whole % 60)}`;
}

/** Seconds of a typed length. What follows the point counts seconds, not a fraction: "1.5" is 65. */
export function parseMinutes({ input }: { input: string }): number | null {
  const [, minutes = 0, seconds = 0] = /^(\d*)(?:[.:](\d{0,2}))?$/.exec(input.trim()) ?? [];
  const total = Number(minutes) * 60 + Number(seconds);
  return Number(seconds) < 60 && total > 0 && Number.isFinite(total) ? total : null;
}
