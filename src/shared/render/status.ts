/** The app's one export, as every window hears of it. `progress` runs from 0 to 1. */
export type RenderStatus =
  | { state: "idle" }
  | { state: "rendering"; video: string; format: string; progress: number; message: string }
  | { state: "done"; video: string; outputs: string[] }
  | { state: "error"; video: string; message: string };
