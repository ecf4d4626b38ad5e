import { clamp } from "../base/numbers.ts";
import { twoDigits } from "../base/times.ts";

/** The timeline's ruler: how far apart its ticks stand at a zoom level, and what their labels read. */

/** Seconds between ticks, once they are a second or more apart. */
const SECOND_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200];
const MAX_RULER_DECIMALS = 3;
const LABEL_CHAR_PX = 6.5;
const LABEL_GAP_PX = 28;
const MIN_MAJOR_PX = 72;
const MIN_MID_PX = 20;
const MIN_MINOR_PX = 8;

/** Frames from one tick to the next; 0 means no ticks of that kind. */
export interface RulerScale {
  major: number;
  mid: number;
  minor: number;
}

/** Every step that ticks may have, in frames, ascending: even parts of a second, then whole seconds. */
function rulerSteps({ fps }: { fps: number }): number[] {
  const second = Math.max(1, Math.round(fps));
  const parts = Array.from({ length: second - 1 }, (_, index) => index + 1);
  return [
    ...parts.filter((frames) => second % frames === 0),
    ...SECOND_STEPS.map((seconds) => seconds * second),
  ];
}

/** The closest ticks that leave room for their labels. The last frame's label stands for all of them. */
export function rulerScale({
  fps,
  pixelsPerFrame,
  endFrame,
  labelWidth = (stepFrames) => rulerLabelWidthPx({ frame: endFrame, fps, stepFrames }),
}: {
  fps: number;
  pixelsPerFrame: number;
  endFrame: number;
  labelWidth?: (stepFrames: number) => number;
}): RulerScale {
  const width = (frames: number) => frames * Math.max(0, pixelsPerFrame);
  const steps = rulerSteps({ fps });
  const major =
    steps.find((step) => width(step) >= Math.max(MIN_MAJOR_PX, labelWidth(step) + LABEL_GAP_PX)) ??
    steps.at(-1)!;
  const below = steps.filter((step) => step < major && major % step === 0);
  const minor = below.find((step) => width(step) >= MIN_MINOR_PX) ?? 0;
  const mid = below.findLast(
    (step) => step > minor && step % (minor || 1) === 0 && width(step) >= MIN_MID_PX,
  );
  return { major, mid: mid ?? 0, minor };
}

export function rulerLabelWidthPx(label: { frame: number; fps: number; stepFrames: number }): number {
  const text = formatFlooredTimecode(label);
  // The ruler shows a lone minute digit with a leading zero.
  const characters = /^\d:\d\d$/.test(text) ? text.length + 1 : text.length;
  return characters * LABEL_CHAR_PX;
}

/** The fewest decimals with which a step's labels differ from each other and look evenly spaced. */
export function rulerDecimalPlaces({ stepFrames, fps }: { stepFrames: number; fps: number }): number {
  const stepSeconds = Math.max(0, stepFrames) / Math.max(1, fps);
  if (!Number.isFinite(stepSeconds) || stepSeconds <= 0) return 0;
  for (let decimals = 0; decimals < MAX_RULER_DECIMALS; decimals++) {
    const label = { stepSeconds, decimals };
    if (!labelsCollide(label) && !labelledStepsTooUneven(label)) return decimals;
  }
  return MAX_RULER_DECIMALS;
}

/** The numbers that the first labels show, in units of their last decimal. */
const labelUnits = (stepSeconds: number, decimals: number, count: number) =>
  Array.from({ length: count }, (_, index) => Math.round(index * stepSeconds * 10 ** decimals));

function labelsCollide({ stepSeconds, decimals }: { stepSeconds: number; decimals: number }): boolean {
  const count = clamp(Math.ceil(4 / stepSeconds) + 2, 4, 128);
  return new Set(labelUnits(stepSeconds, decimals, count)).size < count;
}

function labelledStepsTooUneven({
  stepSeconds,
  decimals,
}: {
  stepSeconds: number;
  decimals: number;
}): boolean {
  if (decimals === 0) return stepSeconds < 1;
  const count = clamp(Math.ceil(2 / stepSeconds), 4, 24);
  const units = labelUnits(stepSeconds, decimals, count + 1);
  const gaps = units.slice(1).map((unit, index) => unit - units[index]!);
  const widest = Math.max(...gaps);
  return (widest - Math.min(...gaps)) / Math.max(1, widest) > 0.15;
}

/** A tick's label, with the decimals given or else those that its step needs. */
export function formatFlooredTimecode({
  frame,
  fps,
  stepFrames,
  decimals,
}: {
  frame: number;
  fps: number;
  stepFrames?: number;
  decimals?: number;
}): string {
  if (!Number.isFinite(frame) || !Number.isFinite(fps) || fps <= 0) return "0:00";
  const needed = stepFrames === undefined ? 0 : rulerDecimalPlaces({ stepFrames, fps });
  const places = decimals === undefined ? needed : clampDecimals(decimals);
  return places === 0
    ? formatWholeSeconds({ frame, fps })
    : formatFractionalSeconds({ frame, fps, decimals: places });
}

/** Rounded down: 1:05, 1:02:05. */
function formatWholeSeconds({ frame, fps }: { frame: number; fps: number }): string {
  const total = Math.max(0, Math.floor(frame / fps));
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  return hours > 0
    ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}`
    : `${minutes}:${twoDigits(seconds)}`;
}

/** Rounded to the last decimal: 0.033, 1:05.5. */
function formatFractionalSeconds({
  frame,
  fps,
  decimals,
}: {
  frame: number;
  fps: number;
  decimals: number;
}): string {
  const factor = 10 ** decimals;
  const units = Math.round(Math.max(0, frame / fps) * factor);
  const seconds = Math.floor(units / factor);
  const fraction = String(units % factor).padStart(decimals, "0");
  const whole = seconds < 60 ? String(seconds) : formatWholeSeconds({ frame: seconds, fps: 1 });
  return `${whole}.${fraction}`;
}

const clampDecimals = (count: number) =>
  Number.isFinite(count) ? clamp(Math.round(count), 0, MAX_RULER_DECIMALS) : 0;
