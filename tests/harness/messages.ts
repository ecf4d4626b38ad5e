/** What the test and the app that it has started say to each other. */

export interface StartOptions {
  /** A folder with an index.html in place of the app's own pages. */
  pages?: string;
  /** Further switches for the windows' browser, such as a fake microphone. */
  switches?: string[];
}

export interface MenuEntry {
  label: string;
  detail?: string;
  enabled: boolean;
}

export interface AskedDialog {
  kind: "open" | "save" | "message";
  /** As the app asks for it: title, message, filters and so on. */
  options: Record<string, unknown>;
}

export interface OpenedOutside {
  action: "openUrl" | "openPath" | "reveal";
  target: string;
}

/** What a test can do in the app beyond its pages. */
export interface AppControls {
  /** The items below the named ones. */
  menu(path: string[]): MenuEntry[];
  chooseMenuItem(path: string[]): void;
  windowCount(): number;
}

export type ToApp =
  { call: keyof AppControls; id: number; path: string[] } | { answer: unknown; id: number } | "quit";

export type FromApp =
  | "window opened"
  | { result: unknown; error?: string; id: number }
  | { dialog: AskedDialog; id: number }
  | { outside: OpenedOutside };
