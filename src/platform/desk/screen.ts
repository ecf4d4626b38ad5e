import type { Bounds, Screen, Windows } from "../contract.ts";
import type { AppPages } from "./app-pages.ts";

interface Display {
  bounds: Bounds;
  workArea: Bounds;
  main: boolean;
}

/** Until the first page has told of the displays. */
const UNKNOWN: Bounds = { x: 0, y: 0, width: 1280, height: 800 };

/** The engine knows the displays; it is asked again when a page has loaded and when a window gets the keyboard. */
export function createScreen(windows: Pick<Windows, "onOpened">, pages: Pick<AppPages, "sessionOf">): Screen {
  let displays: Display[] = [];
  windows.onOpened((window) => {
    const ask = async () => {
      const answer = await pages
        .sessionOf(window)
        ?.send("Emulation.getScreenInfos")
        .catch(() => undefined);
      if (!answer?.screenInfos.length) return;
      displays = answer.screenInfos.map((screen) => ({
        bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
        workArea: {
          x: screen.availLeft,
          y: screen.availTop,
          width: screen.availWidth,
          height: screen.availHeight,
        },
        main: screen.isPrimary,
      }));
    };
    window.on("loaded", () => void ask());
    window.on("focus", () => void ask());
  });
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
