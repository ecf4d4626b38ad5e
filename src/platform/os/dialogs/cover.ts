import type { AppWindow } from "../../contract.ts";
import type { AppPages } from "../app-pages.ts";

/**
 * Covers a window while its dialog is open: it shows that it waits, and takes no keys and no clicks. Dialogs are
 * other programs' windows, and not every desktop keeps them above ours.
 */
export function createCovers(pages: AppPages) {
  const open = new Set<{ window: AppWindow; onClick(): void }>();
  const of = (window: AppWindow) => [...open].filter((cover) => cover.window === window);
  const update = (window: AppWindow) => {
    const event = `new CustomEvent("desk-cover", { detail: ${of(window).length > 0} })`;
    // The page may just be going away.
    pages
      .sessionOf(window)
      ?.send("Runtime.evaluate", { expression: `dispatchEvent(${event})` })
      .catch(() => {});
  };
  pages.addPageScript(`(${coverInPage})();`);
  pages.onPageMessage("deskCover", (window, word) => {
    if (word === "click") of(window).at(-1)?.onClick();
    else if (of(window).length > 0) update(window);
  });

  return function cover(window: AppWindow, onClick: () => void): Disposable {
    const entry = { window, onClick };
    open.add(entry);
    update(window);
    return {
      [Symbol.dispose]() {
        open.delete(entry);
        update(window);
      },
    };
  };
}

declare const deskCover: (word: "ready" | "click") => void;

/* Its text is sent to the page, so it may use nothing from outside itself but the binding. */
function coverInPage(): void {
  const cover = document.createElement("desk-cover");
  cover.popover = "manual";
  cover.style.cssText = `all: initial; position: fixed; inset: 0; display: grid; place-items: end center;
    padding: 32px; background: rgb(8 1 6 / 0.45); cursor: default; user-select: none`;
  const note = cover.appendChild(document.createElement("div"));
  note.role = "status";
  note.textContent = "Waiting for your answer in the open dialog.";
  note.style.cssText = `padding: 8px 14px; border-radius: 8px; background: #2a1522; color: #f7eef3;
    outline: 1px solid rgb(247 238 243 / 0.2); font: 13px/18px Inter, system-ui, sans-serif`;

  const events = ["keydown", "pointerdown", "mousedown", "click", "contextmenu", "dragover", "drop"];
  for (const name of events) {
    const swallow = (event: Event) => {
      if (!cover.isConnected) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (name === "click") deskCover("click");
    };
    window.addEventListener(name, swallow, true);
  }
  window.addEventListener("desk-cover", (event) => {
    cover.remove();
    if (!(event as CustomEvent<boolean>).detail) return;
    document.documentElement.append(cover);
    cover.showPopover();
  });
  window.addEventListener("DOMContentLoaded", () => deskCover("ready"));
}
