/** The Media tab: a video's narration, pictures, clips, music and sounds in one list. */
export { MediaTab } from "./media-tab.tsx";
export { useUnfinishedNotice } from "./work/unfinished-notice.ts";
