/** Planning a video: the views of the Brief, Script and Storyboard tabs. */
export { BriefTab } from "./brief/brief-tab.tsx";
export { ScriptTab } from "./script/script-tab.tsx";
export { StoryboardTab } from "./storyboard/storyboard-tab.tsx";

// What the Media tab shares with them.
export { scriptWorkFor, type ScriptWork } from "./script/script-work.ts";
