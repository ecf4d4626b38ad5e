import type { AppWindow, Desktop, PageRequest } from "../../platform/contract.ts";
import type { NarrationProgress } from "../../shared/narration/session.ts";
import { send, sendToAll } from "./events.ts";
import { centred } from "./placing.ts";
import type { AppWindows } from "./windows.ts";

interface NarrationWindow {
  window: AppWindow;
  /** The main window that it belongs to, and closes with. */
  editor: AppWindow;
  /** The video that it records. */
  slug: string;
}

/** The windows in which people record: one for each main window and video. */
export class NarrationWindows {
  readonly #desktop: Desktop;
  readonly #windows: AppWindows;
  readonly #open = new Map<AppWindow, NarrationWindow>();

  constructor(desktop: Desktop, windows: AppWindows) {
    this.#desktop = desktop;
    this.#windows = windows;
  }

  openNarrationWindow(video: { editor: AppWindow; slug: string; sectionId?: string }): AppWindow {
    const { editor, slug, sectionId } = video;
    const there = this.#open
      .values()
      .find((one) => one.editor === editor && one.slug === slug && !one.window.closed);
    if (there) {
      there.window.focus();
      if (sectionId) send(there.window, "narration:focusSection", sectionId);
      return there.window;
    }
    const area = this.#desktop.screen.workArea(editor.bounds);
    const { x, y, ...size } = centred({ width: 1280, height: 860 }, area);
    const window = this.#windows.open({
      hash: `narration&${new URLSearchParams({ slug, ...(sectionId && { section: sectionId }) })}`,
      title: "Record narration",
      size,
      position: { x, y },
      minimumSize: { width: 1040, height: 700 },
    });
    this.#open.set(window, { window, editor, slug });
    const forgetEditor = editor.on("close", () => void window.close());
    window.on("closed", () => {
      this.#open.delete(window);
      forgetEditor();
    });
    return window;
  }

  /** Undefined for a window that isn't one of these. */
  narrationWindowFor(window: AppWindow): NarrationWindow | undefined {
    return this.#open.get(window);
  }

  narrationWindowsOf(editor: AppWindow): AppWindow[] {
    return [...this.#open.values()].filter((one) => one.editor === editor).map(({ window }) => window);
  }

  /** The main window that a request concerns, while it exists. */
  editorOf({ window }: PageRequest): AppWindow | undefined {
    const editor = this.#open.get(window)?.editor ?? window;
    return editor.closed ? undefined : editor;
  }

  /** Announces that a video's narration has changed, with the files that changed with it. */
  notifyNarration(request: PageRequest, slug: string, paths: string[] = []): void {
    const editor = this.editorOf(request);
    if (!editor) return;
    if (paths.length > 0) send(editor, "workspace:changed", { paths, source: "user" });
    sendToAll([editor, ...this.narrationWindowsOf(editor)], "narration:changed", { slug });
  }

  sendNarrationProgress(request: PageRequest, progress: NarrationProgress): void {
    const editor = this.editorOf(request);
    if (editor) sendToAll([editor, ...this.narrationWindowsOf(editor)], "narration:progress", progress);
  }
}
