/** The working copy of a video that the Video tab edits. */
export { lastSaves, showEditor } from "./left-editors.ts";
export { StudioEditor, type EditorState, type SaveState } from "./studio-editor.ts";
