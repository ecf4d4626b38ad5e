/** Planning a video: the views of the Brief, Script and Storyboard tabs. */
export { BriefTab } from "./brief/brief-tab.tsx";
export { ScriptTab } from "./script/script-tab.tsx";
export { StoryboardTab } from "./storyboard/storyboard-tab.tsx";

// What the Media tab shares with them.
export { Picture } from "./picture.tsx";
export { ReadError } from "./read-error.tsx";
export { scriptWorkFor, type ScriptWork } from "./script/script-work.ts";
export { toastError } from "./work.ts";
