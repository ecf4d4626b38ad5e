/** The timeline of the Video tab, where a video is cut by hand. */
export { Timeline } from "./timeline.tsx";
export { focusClip } from "./lanes/lane.tsx";
