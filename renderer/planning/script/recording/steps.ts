/*
 * Keeps the recording steps of one video up to date by asking for a new snapshot when its
 * narration or one of its files changes.
 */
import { useEffect, useState } from "react";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import { videoPaths } from "../../../../src/shared/workspace/videos.ts";
import { api } from "../../../api.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";
import { LatestRequest } from "../../../store.ts";

/** How far each section of a manual speaker is recorded. None when that can't be found out. */
export function useNarrationSteps(slug: string): NarrationStep[] {
  const { onChange } = useWorkspace();
  const [steps, setSteps] = useState<NarrationStep[]>([]);
  useEffect(() => {
    const requests = new LatestRequest();
    // Changes can come faster than answers, so only the latest request may set the steps. A failed
    // one empties them.
    const load = async () => {
      const isNewest = requests.start();
      const snapshot = await api.narration.snapshot(slug).catch(() => undefined);
      if (isNewest()) setSteps(snapshot?.steps ?? []);
    };
    // For the slug "intro", a file under videos/intro/narration/ matters and one under
    // videos/intro-2/ doesn't.
    const matters = (path: string) =>
      path === videoPaths(slug).script || path.startsWith(`videos/${slug}/narration/`);
    // Subscribed before the first load, so a change during it isn't missed.
    const stops = [
      api.narration.onChanged((change) => void (change.slug === slug && load())),
      onChange(({ paths }) => void (paths.some(matters) && load())),
    ];
    void load();
    return () => stops.forEach((stop) => stop());
  }, [slug, onChange]);
  return steps;
}
