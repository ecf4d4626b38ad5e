/** The desktop around the windows: the app itself, dialogs, the menu, and what the system knows and keeps. */
export type { AppPages } from "./app-pages.ts";
export { DeskApp } from "./app/app.ts";
export { createDialogs } from "./dialogs/index.ts";
export { createImages } from "./images.ts";
export { createMenu } from "./menu/index.ts";
export { createNetwork } from "./network.ts";
export { createOpener } from "./opener.ts";
export { createPower } from "./power.ts";
export { createRecentDocuments } from "./recent-documents.ts";
export { createScreen } from "./screen.ts";
export { createSecureStore } from "./secure-store.ts";
export { createTheme } from "./theme.ts";
