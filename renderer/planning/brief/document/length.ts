import { twoDigits } from "../../../../src/shared/base/times.ts";

/** A length as minutes and, behind a colon, seconds: 90 is "1:30". */
export function formatMinutes({ seconds }: { seconds: number | null | undefined }): string {
  if (!seconds || seconds < 0) return "";
  const whole = Math.round(seconds);
  const minutes = Math.floor(whole / 60);
  return `${minutes}:${twoDigits(whole % 60)}`;
}

/** Seconds of a typed length: "1.30" and "1:30" are 90. A single digit after a point is a fraction: "1.5" is 90 too. */
export function parseMinutes({ input }: { input: string }): number | null {
  const [, minutes = 0, rest = ""] = /^(\d*)((?:[.:]\d{0,2})?)$/.exec(input.trim()) ?? [];
  const seconds = /^\.\d$/.test(rest) ? Number(rest) * 60 : Number(rest.slice(1));
  const total = Number(minutes) * 60 + Math.round(seconds);
  return seconds < 60 && total > 0 && Number.isFinite(total) ? total : null;
}
