/** The open workspace as its screens see it: its videos, the stages of the active one, and the records they edit. */
export {
  useApprovalRequests,
  useSyncedRecord,
  useWorkspace,
  useWorkspaceChange,
  useWorkspaceQuery,
  WorkspaceProvider,
} from "./context.tsx";
export { fileDropKind, importDroppedMedia } from "./dropped-media.ts";
export { ReadError } from "./records/read-error.tsx";
export { briefFile, scriptFile, storyboardFile } from "./records/record-files.ts";
export { StageBar } from "./stage-bar.tsx";
export type { Merge, SyncedRecord } from "./records/synced-record.ts";
export { SUPPORT_TABS, tabLock, type EditorTab } from "./tabs.ts";
