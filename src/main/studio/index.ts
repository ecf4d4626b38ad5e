/** From a saved component to what the stage runs: the compiler, and the sessions that follow a video's files. */
export { ComponentCompiler } from "./compiler.ts";
export { outdatedNarration } from "./outdated-narration.ts";
export type { HeardFilm } from "./played-files.ts";
export { StudioSession } from "./studio-service.ts";
export {
  closeStudioSession,
  diagnosticsFor,
  liveDiagnostics,
  openStudioSession,
  reloadStudioSession,
  reportHang,
  studioSessionForWindow,
} from "./sessions.ts";
