/** The working copy of a video that the Video tab edits. */
export { lastSaves, leaveEditor } from "./last-saves.ts";
export { StudioEditor, type EditorState, type SaveState } from "./studio-editor.ts";
