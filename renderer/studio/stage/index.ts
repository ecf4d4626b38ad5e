/** The frame in which components draw the picture. It runs by itself, and may stop without harm to the editor. */
export type { StagePlayback } from "./playback.ts";
export { StageFrame, StatusBadge } from "./stage-frame.tsx";
export { StageHost } from "./stage-host.ts";
