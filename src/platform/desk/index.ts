import type {
  App,
  DesktopOptions,
  Dialogs,
  Images,
  Menu,
  Network,
  Outside,
  Power,
  RecentDocuments,
  Screen,
  SecureStore,
  TestSeam,
  Theme,
  Windows,
} from "../contract.ts";
import type { AppPages } from "./app-pages.ts";

/** Disposing ends the app like `quit`, but leaves the process running. */
export interface DeskApp extends App, AsyncDisposable {}
export interface DeskMenu extends Menu {
  /** Chooses an item by its labels from the top menu down, as a person would with the mouse. */
  choose(labels: readonly string[]): void;
}

/** `closeWindows` is called at quit, after the handlers and before the child programs end. */
export declare function createApp(
  options: Pick<DesktopOptions, "name" | "entry" | "userData">,
  closeWindows: () => Promise<void>,
): DeskApp;
export declare function createDialogs(options: { app: App; tests?: TestSeam }): Dialogs;
export declare function createMenu(options: { app: App; windows: Windows; pages: AppPages }): DeskMenu;
export declare function createSecureStore(app: App): SecureStore;
export declare function createImages(): Images;
export declare function createTheme(pages: AppPages): Promise<Theme>;
export declare function createScreen(windows: Windows, pages: AppPages): Screen;
export declare function createNetwork(): Network;
export declare function createPower(): Power;
export declare function createRecentDocuments(app: App): RecentDocuments;
export declare function createOutside(options: { app: App; tests?: TestSeam }): Outside;
export type { AppPages };
