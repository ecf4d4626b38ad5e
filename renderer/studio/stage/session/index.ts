/** What the process tells the Video tab: the compiled video, and previews of its clips. */
export { useNodePreviews, usePeaks } from "./previews.ts";
export { StudioSession } from "./studio-session.ts";
