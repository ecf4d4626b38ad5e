import type { LifecycleHooks } from "../shell/lifecycle.ts";
import { ExternalEditTracker } from "./reviews/outside-edits.ts";
import { abortChats } from "./turn/chats.ts";

export const assistantHooks: LifecycleHooks = {
  name: "assistant",
  trackEdits(workspace) {
    const tracker = new ExternalEditTracker(workspace);
    return (paths) => tracker.handle(paths);
  },
  workspaceClosing: abortChats,
  quit: () => abortChats(),
};
