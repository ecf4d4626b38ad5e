import { ExternalEditTracker } from "./reviews/outside-edits.ts";
import type { LifecycleHooks } from "../shell/lifecycle.ts";

export const assistantHooks: LifecycleHooks = {
  name: "assistant",
  trackEdits(workspace) {
    const tracker = new ExternalEditTracker(workspace);
    return (paths) => tracker.handle(paths);
  },
};
