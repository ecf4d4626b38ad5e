/** The panel beside the stage for the selected clip. */
export { OnBackgroundEditing } from "./clip-background-editor.tsx";
export { Inspector } from "./inspector.tsx";
