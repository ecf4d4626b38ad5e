/** Footage backgrounds in the page: the dialog that edits one, and how far their processing has come. */
export { BackgroundEditor } from "./editor/editor.tsx";
export { useBackgroundStatus, useBackgroundStatuses } from "./status/bindings.ts";
export { percentOf, processingText } from "./status/jobs.ts";
export { BackgroundStatusLine } from "./status/status-line.tsx";
export { BlurSlider, ModeField } from "./panel/fields.tsx";
export { Thumbnail } from "./panel/thumbnail.tsx";
