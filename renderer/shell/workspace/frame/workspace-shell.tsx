import { useEffect } from "react";
import { api } from "../../../api.ts";
import { AssistantPanel } from "../../../assistant/assistant-panel.tsx";
import { ComponentPlayer, SplitPane, toast } from "../../kit/index.ts";
import { ComponentPreview } from "../../../studio/index.ts";
import { useUnfinishedNotice } from "../../../media/index.ts";
import { useApprovalRequests } from "../index.ts";
import { AppHeader } from "./app-header.tsx";
import { BodyTabs } from "./body-tabs.tsx";
import { CreateVideoDialog } from "./create-video-dialog.tsx";

const playComponent = (path: string) => <ComponentPreview componentPath={path} source={null} revision={0} />;

/** The screen of a window that has a workspace open. */
export function WorkspaceShell() {
  useUnfinishedNotice();
  useApprovalRequests();
  useEffect(() => api.workspace.onImportFailed((message) => void toast.error(message)), []);
  return (
    <ComponentPlayer value={playComponent}>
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
    </ComponentPlayer>
  );
}
