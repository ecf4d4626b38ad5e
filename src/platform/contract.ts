/**
 * What Ostrel needs of a desktop, in the app's own terms. One implementation stands beside this file,
 * over Node and the system's Chromium; another host takes its place by offering the same.
 *
 * Whatever is opened here is disposable, and its owner disposes of it. Every `on…` returns the function
 * that ends the subscription.
 */
export type Unsubscribe = () => void;

export interface Desktop extends AsyncDisposable {
  readonly app: App;
  readonly windows: Windows;
  readonly hiddenPages: HiddenPages;
  readonly schemes: Schemes;
  readonly dialogs: Dialogs;
  readonly menu: Menu;
  readonly secureStore: SecureStore;
  readonly images: Images;
  readonly theme: Theme;
  readonly screen: Screen;
  readonly power: Power;
  readonly network: Network;
  readonly recentDocuments: RecentDocuments;
  readonly opener: Opener;
}

export interface DesktopOptions {
  /** The app's name, as the system shows it. */
  name: string;
  /** The app's icon, a PNG file. */
  icon?: string;
  /** The entry script that was started: a packaged app has its build record beside it. */
  entry: string;
  /** The folder with the built app pages (index.html and what it loads). */
  pages: string;
  /** A script that runs in every app page before the page's own; it finds the bridge as `desktopBridge`. */
  preload: string;
  /** In place of the system's folder for this app's own files. */
  userData?: string;
  /** Only the tests' own entry hands this in; nothing outside the process can switch it on. */
  tests?: TestSeam;
}

// ── The app ─────────────────────────────────────────────────────────────────────────────────────────────

export interface App {
  readonly name: string;
  readonly version: string;
  /** Decided by the build record beside the entry script, and by nothing else. */
  readonly packaged: boolean;
  /** The origin of the production service, where the build record names one. */
  readonly serviceUrl?: string | undefined;
  /** Development copies keep files of their own: their `userData` folder ends in " (Dev)". */
  path(folder: "userData" | "home" | "temp" | "resources"): string;
  /**
   * True for the one running instance. For any further start: hands its arguments and working folder to the
   * first and returns false once they were taken over; the caller then ends.
   */
  takeSingleInstance(): Promise<boolean>;
  onSecondStart(listener: (start: { args: string[]; cwd: string }) => void): Unsubscribe;
  onOpenFile(listener: (path: string) => void): Unsubscribe;
  onOpenUrl(listener: (url: string) => void): Unsubscribe;
  /** Makes the app this person's program for links such as "ostrel://…"; they arrive through `onOpenUrl`. */
  handleLinks(scheme: string): Promise<void>;
  /** Asked before the app quits, in whatever way: with `false` it goes on. */
  onQuitAsked(mayQuit: () => Promise<boolean>): Unsubscribe;
  /** Handlers run at once and are awaited, a few seconds or `limitMs` at most; then windows and children end. */
  onQuit(handler: () => void | Promise<void>, limitMs?: number): Unsubscribe;
  quit(options?: { relaunch?: boolean }): Promise<void>;
  /** Runs a program that ends with the app at the latest. */
  spawn(program: string, args: readonly string[], options?: SpawnOptions): ChildProcess;
}
export type ChildProcess = import("node:child_process").ChildProcess;
export type SpawnOptions = import("node:child_process").SpawnOptions;

// ── Windows and their pages ─────────────────────────────────────────────────────────────────────────────

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
export type Size = Pick<Bounds, "width" | "height">;

export interface Windows {
  /** Gets ready for the first window, while the app that will open it still loads. */
  prepare(): void;
  open(options: WindowOptions): AppWindow;
  /** Open windows, in the order in which they were opened. */
  all(): AppWindow[];
  focused(): AppWindow | undefined;
  byId(id: number): AppWindow | undefined;
  onOpened(listener: (window: AppWindow) => void): Unsubscribe;
  onAllClosed(listener: () => void): Unsubscribe;
  /** The origin of the app's own pages; a frame is trusted when its parsed origin equals this. */
  readonly pageOrigin: string;
  /**
   * Takes every page request. `frame` comes from the browser, never from the message. The answer goes back as
   * a structured clone; what is thrown rejects the page's promise with its message.
   */
  onRequest(handler: (request: PageRequest, args: unknown[]) => unknown): Unsubscribe;
  /** Asked for every permission that a page or frame wants; without a handler all are refused. */
  setPermissionHandler(handler: (request: PermissionRequest) => boolean): void;
}

export interface WindowOptions {
  /** Route of the page, the part of its address behind "#". */
  hash?: string;
  title: string;
  size: Size;
  position?: { x: number; y: number };
  minimumSize?: Size;
  background?: string;
  resizable?: boolean;
  maximisable?: boolean;
  fullScreenable?: boolean;
}

export interface AppWindow {
  readonly id: number;
  /** Nobody sees it any more. What its page has asked for last is still carried out, until the event "closed". */
  readonly closed: boolean;
  readonly bounds: Bounds;
  readonly state: "normal" | "minimised" | "maximised" | "fullscreen";
  title: string;
  setBounds(bounds: Partial<Bounds>): void;
  setState(state: "normal" | "minimised" | "maximised" | "fullscreen"): void;
  /** Shows the window in front of the others and gives it the keyboard. */
  focus(): void;
  /** Lets the page finish its waiting requests, then closes. Resolves when the window has gone. */
  close(): Promise<void>;
  /** Closes as the window's own button does: its page may hold it open. */
  leave(): void;
  reload(): void;
  /** Resolves once the page has loaded, also when it has long since. Rejects when the window closes first. */
  whenLoaded(): Promise<void>;
  /** Sends an event to the page. Events and answers arrive in the order in which they were sent. */
  send(channel: string, payload?: unknown): void;
  /** Runs a script in the page, for tests and tools. */
  evaluate<Result>(script: string): Promise<Result>;
  /** With "held" the person wanted to close it, and its page has prevented "beforeunload". */
  on(
    event: "focus" | "blur" | "held" | "close" | "closed" | "loaded" | "page-gone" | "bounds",
    listener: () => void,
  ): Unsubscribe;
  /** Links that want a window or another page: both are stopped, and the listener gets the address. */
  onLink(listener: (url: string) => void): Unsubscribe;
}

export interface PageRequest {
  readonly channel: string;
  readonly window: AppWindow;
  /** The address of the sending frame, or "" when it has gone. */
  readonly frameUrl: string;
  /** Ends when the page goes away. */
  readonly signal: AbortSignal;
}

export interface PermissionRequest {
  frameUrl: string;
  permission: string;
  /** For "media": what the page wants to record. */
  mediaTypes: ("audio" | "video" | string)[];
}

/**
 * What the preload script finds as the global `desktopBridge`. It takes it away before the page's own scripts
 * run, so the page has only what the preload makes of it.
 */
export interface DesktopBridge {
  /** The operating system, as Node names it. */
  readonly platform: string;
  /** Sends a request; both ways values are copied by structured cloning. */
  request(channel: string, args: unknown[]): Promise<unknown>;
  on(channel: string, listener: (payload: unknown) => void): Unsubscribe;
  /** The real path of a file that was dropped or picked; null for pasted data. */
  pathForFile(file: object): Promise<string | null>;
}

// ── Pages that nobody sees ──────────────────────────────────────────────────────────────────────────────

export interface HiddenPages {
  /**
   * A page of an exact size at scale 1, never slowed down, without the page bridge, in a browser process of its
   * own. It can neither navigate away nor open windows.
   */
  open(options: HiddenPageOptions): Promise<HiddenPage>;
}

export interface HiddenPageOptions {
  /** An address in the app's own form, such as qx-stage://app/stage.html?mode=render. */
  url: string;
  size: Size;
  transparent?: boolean;
  /** Lets the page use the graphics card. Others draw in software, which looks the same on every computer. */
  gpu?: boolean;
  /** Subscribes before the page loads, so that its first line isn't missed. */
  onConsole?: Parameters<HiddenPage["onConsole"]>[0];
  signal?: AbortSignal;
}

export interface HiddenPage extends AsyncDisposable {
  /**
   * Runs a script and returns its awaited result. A page that doesn't answer in `timeoutMs` rejects with a
   * HiddenPageTimeout, whatever it is doing; it is then best disposed of.
   */
  run<Result>(script: string, options?: { timeoutMs?: number; signal?: AbortSignal }): Promise<Result>;
  /** The painted page as it stands, through the browser's own screenshot. A small `scale` gives a small picture, fast. */
  capture(format: "png" | "jpeg", options?: { quality?: number; scale?: number }): Promise<Uint8Array>;
  resize(size: Size): Promise<void>;
  /** Fills `content` from the one file of just that length in the page's own storage. False when there is none. */
  readStored(content: Uint8Array): Promise<boolean>;
  onConsole(listener: (entry: { level: "log" | "warning" | "error"; text: string }) => void): Unsubscribe;
  /** The page's process has crashed or was ended from outside. */
  onGone(listener: (reason: string) => void): Unsubscribe;
}

export class HiddenPageTimeout extends Error {
  override name = "HiddenPageTimeout";
}

// ── The app's own URL schemes ───────────────────────────────────────────────────────────────────────────

export interface Schemes {
  /**
   * Answers every address of a scheme ("qx-media"). The request carries the address in the app's own form, its
   * headers, its body and a signal that ends with the asker; the answer is streamed.
   */
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): Unsubscribe;
}

// ── Asking the person ───────────────────────────────────────────────────────────────────────────────────

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: string[];
}

/** A dialog that can't be shown rejects with a sentence. It never counts as cancelled. */
export interface Dialogs {
  /** Absolute paths, or null when cancelled. */
  open(options: {
    parent?: AppWindow;
    title?: string;
    button?: string;
    kind: "files" | "folder";
    multiple?: boolean;
    createFolder?: boolean;
    filters?: FileFilter[];
    defaultPath?: string;
  }): Promise<string[] | null>;
  /** An absolute path with one of the filter's extensions, added before asking about replacing a file. */
  save(options: {
    parent?: AppWindow;
    title?: string;
    button?: string;
    filters?: FileFilter[];
    defaultPath?: string;
  }): Promise<string | null>;
  /** The index of the chosen button; `cancel` when the box was closed. */
  message(options: {
    parent?: AppWindow;
    kind: "info" | "warning" | "error" | "question";
    message: string;
    detail?: string;
    buttons?: string[];
    cancel?: number;
  }): Promise<number>;
}

// ── Menu ────────────────────────────────────────────────────────────────────────────────────────────────

export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "showAll"
  | "quit"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "pasteAsPlainText"
  | "delete"
  | "selectAll"
  | "reload"
  | "toggleDevTools"
  | "actualSize"
  | "zoomIn"
  | "zoomOut"
  | "toggleFullScreen"
  | "minimise"
  | "zoom"
  | "closeWindow"
  | "front"
  | "editMenu"
  | "windowMenu";

export interface MenuItem {
  label?: string;
  /** The second line. */
  detail?: string;
  /** As in "Mod+Shift+N", "Alt+Mod+R"; Mod is the command key on macOS, Ctrl elsewhere. */
  key?: string;
  separator?: boolean;
  enabled?: boolean;
  role?: MenuRole;
  submenu?: MenuItem[];
  choose?: () => void;
}

export interface Menu {
  set(template: MenuItem[]): void;
  /** Chooses an item by its labels, from the bar down, as the person would: `choose(["File", "New Window"])`. */
  choose(labels: readonly string[]): void;
}

// ── The rest of the desktop ─────────────────────────────────────────────────────────────────────────────

export interface SecureStore {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface RawImage extends Size {
  /** Red, green, blue and alpha, a byte each, row by row. */
  pixels: Uint8Array;
}

export interface Images {
  /** The colours of a picture that is known to be sRGB needn't be converted, which takes most of the time. */
  decode(source: string | Uint8Array, options?: Partial<Size> & { isSrgb?: boolean }): Promise<RawImage>;
  /** Both encoders also take pixels of three bytes (no alpha) or of one (grey). */
  png(image: RawImage): Promise<Uint8Array>;
  jpeg(image: RawImage, quality: number): Promise<Uint8Array>;
}

export interface Theme {
  readonly prefersDark: boolean;
  onChanged(listener: () => void): Unsubscribe;
}

export interface Screen {
  /** The part of a display that windows may cover: the display that shows most of `near`, else the main one. */
  workArea(near?: Bounds): Bounds;
}

export interface Power {
  onResume(listener: () => void): Unsubscribe;
}

export interface Network {
  readonly online: boolean;
}

export interface RecentDocuments {
  set(paths: string[]): void;
}

export interface Opener {
  openUrl(url: string): Promise<void>;
  /** Opens a file or folder with the program that the system has for it. */
  openPath(path: string): Promise<void>;
  /** Shows a file in the system's file manager. */
  reveal(path: string): Promise<void>;
}

// ── Tests ───────────────────────────────────────────────────────────────────────────────────────────────

/** How a whole-app test stands in for the person and for the system around the app. */
export interface TestSeam {
  /** Windows without a screen. */
  headless: boolean;
  /** Further switches for the browser, such as a fake microphone. */
  browserSwitches?: string[];
  /** Answers every dialog; the result has the form that the dialog's own method answers with. */
  answerDialog?: (dialog: "open" | "save" | "message", options: unknown) => unknown;
  /** Called with every address, file and folder that would have been opened outside the app. */
  openedOutside?: (what: { action: "openUrl" | "openPath" | "reveal"; target: string }) => void;
}
