/** The open workspace: its folder, its database, the documents of its videos and their stages. */
export { appState } from "./app-state.ts";
export { WorkspaceDb, deriveTitle, type ReviewRow } from "./database.ts";
export * from "./documents/index.ts";
export { installWriteTracking, note, wroteRecently } from "./own-writes.ts";
export { IGNORED_DIRS, LAYOUT, META_DIR, existsInside, isFolderName, resolveInside, toRel } from "./paths.ts";
export { approveStage, workflowStatus } from "./workflow.ts";
export { Workspace } from "./workspace.ts";
export { writeFile, writeJson } from "./write-file.ts";
