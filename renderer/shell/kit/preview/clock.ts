import { twoDigits } from "../../../../src/shared/base/times.ts";

/** Minutes, seconds and hundredths: 01:01.23. */
export function formatClock(seconds: number): string {
  const hundredths = Math.max(0, Math.round(seconds * 100));
  const minutes = Math.floor(hundredths / 6000);
  return `${twoDigits(minutes)}:${twoDigits(Math.floor((hundredths % 6000) / 100))}.${twoDigits(hundredths % 100)}`;
}
