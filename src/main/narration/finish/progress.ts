import type { NarrationProgress } from "../../../shared/narration/session.ts";

export type FinishProgress = Omit<Extract<NarrationProgress, { job: "finish" }>, "slug" | "job">;

type Step = NonNullable<FinishProgress["step"]>;

/** Runs one step of a finish: `work` for each item in turn, with a report before each and after the last. */
export type RunStep = <Item, Result>(
  step: Step,
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
) => Promise<Result[]>;

/** Returns the runner of one finish's steps. They share the progress bar by weight, among those that will run. */
export function stepRunner(
  { video, combine }: { video: boolean; combine: boolean },
  onProgress: (progress: FinishProgress) => void,
): RunStep {
  const weights = { cleanup: 40, normalise: 35, video: video ? 15 : 0, combine: combine ? 10 : 0 };
  const whole = Object.values(weights).reduce((sum, weight) => sum + weight);
  let passed = 0;
  return async (step, items, work) => {
    if (weights[step] === 0) return [];
    const total = items.length;
    const report = (done: number) => {
      const fraction = (passed + weights[step] * (done === total ? 1 : done / total)) / whole;
      onProgress({ step, done, total, fraction, state: "running" });
    };
    const results = [];
    for (const item of items) {
      report(results.length);
      results.push(await work(item));
    }
    report(total);
    passed += weights[step];
    return results;
  };
}
