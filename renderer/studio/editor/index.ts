/** The working copy of a video that the Video tab edits. */
export { SYSTEM_CLOCK, type Clock } from "./clock.ts";
export { lastSaves, leaveEditor } from "./last-saves.ts";
export { StudioEditor, type EditorState, type SaveState, type StudioEditorOptions } from "./studio-editor.ts";
