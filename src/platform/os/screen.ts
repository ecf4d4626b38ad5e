import type { AppWindow, Bounds, Screen, Windows } from "../contract.ts";
import type { AppPages } from "./app-pages.ts";

interface Display {
  bounds: Bounds;
  workArea: Bounds;
  main: boolean;
}

/** Until the first page has said where it is. */
const UNKNOWN: Bounds = { x: 0, y: 0, width: 1280, height: 800 };

const PAGE_SCRIPT = `{
  const tell = () => deskScreen(JSON.stringify({
    x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight,
  }));
  screen.addEventListener?.("change", tell);
  tell();
}`;

/**
 * A page tells of its own display before it has loaded, so the first window can be laid out at once. The browser
 * then names them all.
 */
export function createScreen(windows: Pick<Windows, "onOpened">, pages: AppPages): Screen {
  let displays: Display[] = [];
  const ask = async (window: AppWindow) => {
    const session = pages.sessionOf(window);
    const answer = await session?.send("Emulation.getScreenInfos").catch(() => undefined);
    if (!answer?.screenInfos.length) return;
    displays = answer.screenInfos.map((it) => ({
      bounds: { x: it.left, y: it.top, width: it.width, height: it.height },
      workArea: { x: it.availLeft, y: it.availTop, width: it.availWidth, height: it.availHeight },
      main: it.isPrimary,
    }));
  };
  pages.addPageScript(PAGE_SCRIPT);
  pages.onPageMessage("deskScreen", (window, payload) => {
    const workArea: Bounds = JSON.parse(payload);
    if (displays.length === 0) displays = [{ bounds: workArea, workArea, main: true }];
    void ask(window);
  });
  windows.onOpened((window) => window.on("focus", () => void ask(window)));
  return { workArea: (near) => bestDisplay(displays, near)?.workArea ?? UNKNOWN };
}

export function bestDisplay(displays: Display[], near?: Bounds): Display | undefined {
  const main = displays.find((display) => display.main) ?? displays[0];
  if (!near) return main;
  const [best] = displays
    .map((display) => ({ display, shown: overlap(display.bounds, near) }))
    .sort((a, b) => b.shown - a.shown);
  return best?.shown ? best.display : main;
}

function overlap(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}
