/** Watching and editing: the views of the Video, Components and Assets tabs. */
export { AssetsTab } from "./assets/assets-tab.tsx";
export { ComponentPreview, type ComponentPreviewState } from "./components/component-preview.tsx";
export { ComponentsTab } from "./components/components-tab.tsx";
export { Thumbnail, useComponentThumbnails } from "./components/thumbnails.tsx";
export { StudioView } from "./screen/studio-view.tsx";
