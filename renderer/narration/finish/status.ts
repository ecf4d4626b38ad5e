/** How far the finish has come, and how good its training file is. */
import { plural } from "../../../src/shared/base/plural.ts";
import { sameCleanup, type CleanupSettings } from "../../../src/shared/narration/cleanup.ts";
import type {
  NarrationProgress,
  NarrationSnapshot,
  TrainingQuality,
} from "../../../src/shared/narration/session.ts";

export type FinishProgress = Extract<NarrationProgress, { job: "finish" }>;

/**
 * The order matters: finishStatus takes every shown step before the current one as done and every
 * later one as waiting.
 */
const STEPS = [
  { id: "cleanup", label: "Cleaning up rumble and background noise" },
  { id: "normalise", label: "Levelling every section to the same volume" },
  { id: "video", label: "Updating your camera video with the clean audio" },
  { id: "combine", label: "Creating the voice-training file" },
] as const;

export interface StepStatus {
  label: string;
  state: "done" | "running" | "waiting";
  counter?: string;
}

export function finishStatus(
  { steps, session }: NarrationSnapshot,
  settings: CleanupSettings,
  progress: FinishProgress | undefined,
) {
  const running = progress?.state === "running";
  // An empty list counts as ready, as every is true when there is nothing to check.
  const ready = steps.every(({ state }) => state === "done");
  const allLevelled = ready && steps.every(({ mastered }) => mastered);
  // Settings count as changed only after a finish; before that there is no result they could
  // differ from.
  const settingsChanged = Boolean(session.finishedAt) && !sameCleanup(settings, session.masteredWith);
  // A new run takes this away while it lasts, even though the snapshot still shows the last
  // result.
  const finished = allLevelled && Boolean(session.finishedAt) && !running && !settingsChanged;

  const applies = {
    cleanup: true,
    normalise: true,
    video: steps.some(({ video }) => video),
    combine: session.options.combine,
  };
  const shown = STEPS.filter(({ id }) => applies[id]);
  // A step that isn't shown gives -1. Every position is then after it, so all steps wait.
  const current = shown.findIndex(({ id }) => id === progress?.step);
  const { done = 0, total = 0, fraction = 0 } = progress ?? {};
  const statusAt = (position: number): Omit<StepStatus, "label"> => {
    // The job can report its end before the snapshot shows it. That counts only while every
    // section is still done.
    if (finished || (ready && progress?.state === "done")) return { state: "done" };
    if (!running || position > current) return { state: "waiting" };
    // A total of 0 means that nothing has been counted yet, so 0 of 0 is not taken as done.
    if (position < current || (total > 0 && done === total)) return { state: "done" };
    // Names the section in hand, not those completed: with 1 of 3 done it says "2 of 3".
    return { state: "running", counter: total > 0 ? `${Math.min(total, done + 1)} of ${total}` : undefined };
  };
  // Changed settings come first in the action, since the sections can be levelled at the same
  // time.
  return {
    running,
    ready,
    finished,
    fraction: finished ? 1 : fraction,
    action: settingsChanged ? "Apply new settings" : allLevelled ? "Run again" : "Finish narration",
    steps: shown.map(({ label }, position): StepStatus => ({ label, ...statusAt(position) })),
  };
}

const TRAINING_MINUTES = { good: 30, plenty: 60 };
/** dB; the loudest background that counts as quiet. */
const NOISE_FLOOR_LIMIT = -60;

/** Texts round; comparisons don't. */
export function trainingChecks({ durationSeconds, noiseFloorDb, clippedSections }: TrainingQuality) {
  // Left unrounded, so 29.5 minutes reads as "30 min" but still fails the limit of 30.
  const minutes = durationSeconds / 60;
  const length =
    minutes >= TRAINING_MINUTES.plenty
      ? "plenty (more than an hour adds little)"
      : minutes >= TRAINING_MINUTES.good
        ? "a good amount"
        : `aim for ${TRAINING_MINUTES.good}+ min for a professional clone`;
  // A floor that couldn't be measured passes, so it brings no warning; its text says so instead.
  const isQuiet = noiseFloorDb === null || noiseFloorDb <= NOISE_FLOOR_LIMIT;
  const noise = isQuiet ? "quiet" : `louder than ${NOISE_FLOOR_LIMIT} dB, the clone may learn it`;
  // The card uses the texts as list keys, so they have to differ from each other, and the tests
  // pick the checks by their position.
  return [
    {
      passes: minutes >= TRAINING_MINUTES.good,
      text: `${minutes < 1 ? "Under 1" : Math.round(minutes)} min: ${length}`,
    },
    {
      passes: isQuiet,
      text:
        noiseFloorDb === null
          ? "Background noise: couldn't measure"
          : `Background noise ${Math.round(noiseFloorDb)} dB: ${noise}`,
    },
    {
      passes: clippedSections === 0,
      text:
        clippedSections === 0
          ? "No clipping"
          : `${plural(clippedSections, "section")} may have clipped: re-record them a little quieter`,
    },
  ];
}
