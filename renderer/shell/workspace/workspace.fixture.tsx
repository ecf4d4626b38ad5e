import { useState } from "react";
import { api } from "../../api.ts";
import { showPage } from "../../page.tsx";
import { workspace } from "../../testing/fixtures.ts";
import {
  scriptFile,
  useSyncedRecord,
  useWorkspace,
  useWorkspaceChange,
  useWorkspaceQuery,
  WorkspaceProvider,
} from "./index.ts";

declare global {
  interface Window {
    changes: string[][];
    scriptedPush(channel: string, payload: unknown): void;
  }
}
window.changes = [];

/** What the hooks of a workspace give, in words. */
function Facts() {
  const { reviews, reviewsLoading } = useWorkspace();
  useWorkspaceChange(({ paths }) => window.changes.push(paths));
  const files = useWorkspaceQuery(() => api.files.assets(), []);
  return (
    <>
      <p>
        Reviews: {reviews.map(({ path }) => path).join()}
        {reviewsLoading && "…"}
      </p>
      <p>
        Files: {files.data?.map(({ path }) => path).join()}
        {files.loading && "…"}
        {files.error}
      </p>
    </>
  );
}

function TitleField() {
  const { value, record } = useSyncedRecord(scriptFile("trip"));
  const change = (title: string) => record.edit((script) => ({ ...script, title }));
  return (
    <input aria-label="Title" value={value?.title ?? ""} onChange={(event) => change(event.target.value)} />
  );
}

function Page() {
  const [isOpen, setOpen] = useState(true);
  return (
    <WorkspaceProvider info={workspace()}>
      <Facts />
      <button onClick={() => setOpen(!isOpen)}>Script</button>
      {isOpen && <TitleField />}
    </WorkspaceProvider>
  );
}

showPage(<Page />);
