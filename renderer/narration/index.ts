/**
 * The window in which a person records a video's narration.
 *
 *   narration.ts   what the window knows: the process's snapshot, the jobs' progress, the screen on show
 *   window/        header, rail and overview
 *   record/        reading a section aloud, on `capture/` (devices, recorder) and `meter/`
 *   review/        keeping and cutting a take, on `player/` and `words/`
 *   finish/        levelling all sections, on `cleanup/`
 */
export { NarrationWindow } from "./window/narration-window.tsx";
