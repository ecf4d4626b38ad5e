import { useEffect, useMemo, useRef, useState } from "react";
import { resolveBackground, type BackgroundEffect } from "../../../../src/shared/background.ts";
import { stableJson } from "../../../../src/shared/base/hash.ts";
import type { BackgroundStill, FootageReport } from "../../../../src/shared/media/background-jobs.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";
import { useStore } from "../../../store.ts";
import { JobFollower, WorkspaceJobs, type FootageStatuses } from "./jobs.ts";

/** A control that is dragged asks for one still, when it has rested so long. Milliseconds. */
const STILL_DELAY_MS = 220;

/** Returns the same object for as long as the effect has the same value. */
function useByValue(effect: BackgroundEffect | null): BackgroundEffect | null {
  const json = stableJson(effect);
  return useMemo(() => JSON.parse(json) as BackgroundEffect | null, [json]);
}

/** Follows a job without redrawing the caller: whoever shows the status subscribes to the returned store. */
export function useJobFollower(src: string | null, given: BackgroundEffect | null): JobFollower {
  const { root } = useWorkspace().info;
  const effect = useByValue(given);
  const job = useMemo(() => new JobFollower(api.background, { root, src, effect }), [root, src, effect]);
  useEffect(() => job.start(), [job]);
  return job;
}

/** The status of this footage under this effect; null without a job. */
export const useBackgroundStatus = (src: string | null, effect: BackgroundEffect | null) =>
  useStore(useJobFollower(src, effect));

/** The latest status of each footage file of the open workspace. Without `progress`, only a new state redraws. */
export function useBackgroundStatuses({ progress = true } = {}): FootageStatuses {
  const { root } = useWorkspace().info;
  const jobs = useMemo(() => new WorkspaceJobs(api.background, root, { progress }), [root, progress]);
  useEffect(() => jobs.start(), [jobs]);
  return useStore(jobs);
}

export function useFootageInfo(src: string): { info?: FootageReport; error?: string } {
  const [answer, setAnswer] = useState<{ src: string; info?: FootageReport; error?: string }>();
  useEffect(() => {
    let isCurrent = true;
    api.background.info(src).then(
      (info) => isCurrent && setAnswer({ src, info }),
      (error: unknown) => isCurrent && setAnswer({ src, error: ipcErrorMessage(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [src]);
  return answer?.src === src ? answer : {};
}

export interface StillState {
  /** The last one stays while the next is on its way, and when that fails. */
  still?: BackgroundStill;
  busy: boolean;
  error?: string;
}

/** One frame of the footage under the effect; nothing for an effect that doesn't resolve. */
export function useStill(src: string, given: BackgroundEffect, seconds: number): StillState {
  const effect = useByValue(resolveBackground(given) && given);
  const request = useMemo(() => effect && ([src, effect, seconds] as const), [src, effect, seconds]);
  const [answer, setAnswer] = useState<Omit<StillState, "busy"> & { request: unknown }>();
  if (!request && answer) setAnswer(undefined);

  const running = useRef<Promise<unknown>>(undefined);
  useEffect(() => {
    if (!request) return;
    let isLatest = true;
    const ask = async () => {
      // A still can take seconds. Of those that wait for it, only the latest is made.
      await running.current;
      if (!isLatest) return;
      running.current = api.background.still(...request).then(
        (still) => isLatest && setAnswer({ request, still }),
        (error: unknown) =>
          isLatest && setAnswer((last) => ({ request, still: last?.still, error: ipcErrorMessage(error) })),
      );
    };
    const timer = setTimeout(ask, STILL_DELAY_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [request]);
  return { still: answer?.still, error: answer?.error, busy: !!request && answer?.request !== request };
}
