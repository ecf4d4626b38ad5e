/** Watching and editing: the views of the Video, Components and Assets tabs. */
export { AssetsTab } from "./tabs/assets/assets-tab.tsx";
export { ComponentPreview, type ComponentPreviewState } from "./preview/component-preview.tsx";
export { ComponentsTab } from "./tabs/components/components-tab.tsx";
export { Thumbnail, useComponentThumbnails } from "./tabs/components/thumbnails.tsx";
export { StudioView } from "./screen/studio-view.tsx";
