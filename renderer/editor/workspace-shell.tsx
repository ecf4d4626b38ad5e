import { AssistantPanel } from "../assistant/assistant-panel.tsx";
import { SplitPane } from "../kit/index.ts";
import { AppHeader } from "./app-header.tsx";
import { BodyTabs } from "./body-tabs.tsx";
import { CreateVideoDialog } from "./create-video-dialog.tsx";

/** The screen of a window that has a workspace open. */
export const WorkspaceShell = () => (
  <div className="flex h-full flex-col">
    <AppHeader />
    <SplitPane
      label="Resize assistant panel"
      pane={<AssistantPanel />}
      defaultWidth={400}
      min={300}
      max={620}
      restMin={480}
    >
      <BodyTabs />
    </SplitPane>
    <CreateVideoDialog />
  </div>
);
