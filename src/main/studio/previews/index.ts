/** What components and the clips of a timeline look and sound like, and single components ready to be played. */
export { componentPreview, disposeComponentPreviews } from "./component-preview.ts";
export { componentThumbnail } from "./component-thumbnail.ts";
export { requestNodePreviews } from "./timeline-previews.ts";
