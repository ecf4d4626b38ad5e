/** From a timeline to an MP4 or a still. Programs that work on media start at `ffmpeg/`. */
export { desktop, startRendering } from "./desktop.ts";
export { cancelRender, renderEnded, renderInProgress, renderVideo } from "./export/export.ts";
export { defaultExportName } from "./export/names.ts";
export { onFilmHeard, onRenderStatus } from "./export/status.ts";
export { processClipAudio } from "./sound/clip-audio.ts";
export { filePeaks } from "./sound/file-peaks.ts";
export { joinParts, MediaSurvey } from "./stage/media-survey.ts";
export { prepare, type PreparedRender } from "./stage/prepare.ts";
export { RenderWindow } from "./stage/render-window.ts";
export { renderStill } from "./still.ts";
