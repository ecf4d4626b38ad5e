/** The open workspace: its folder, its database, the documents of its videos and their stages; and the app's own state. */
export {
  AppState,
  appState,
  pathExists,
  type AcceptedTerms,
  type PendingUpdate,
} from "../app-state/index.ts";
export {
  assertRegularFile,
  isRegularFile,
  readRegularFile,
  readRegularText,
} from "../../shared/workspace/regular-file.ts";
export { deriveTitle, WorkspaceDb, type FileOperation, type ReviewRow } from "./database.ts";
export * from "./documents/index.ts";
export { cleanFileName, type NewAsset } from "./imports.ts";
export { metaFolder, metaPath } from "./meta.ts";
export { installWriteTracking, note, wroteRecently } from "./own-writes.ts";
export {
  existsInside,
  IGNORED_DIRS,
  isFolderName,
  isMetaName,
  LAYOUT,
  leadsInside,
  MEDIA_FOLDERS,
  META_DIR,
  realPath,
  resolveInside,
  toRel,
} from "./paths.ts";
export { copyFrom, placeFile, type WriteStep } from "./place-file.ts";
export { approveStage, workflowStatus } from "./workflow.ts";
export { Workspace } from "./workspace.ts";
export { removeLink, temporaryFor, writeFile, writeJson } from "./write-file.ts";
