import { Listeners } from "../../shared/base/listeners.ts";
import type { Theme } from "../contract.ts";
import type { AppPages } from "./app-pages.ts";
import { runProgram } from "./program.ts";

/** The system's question that has an answer before the first window opens. */
const QUESTIONS: Partial<Record<NodeJS.Platform, { ask: string[]; dark: RegExp }>> = {
  linux: {
    ask: [
      ...["gdbus", "call", "--session", "--timeout", "1", "--dest", "org.freedesktop.portal.Desktop"],
      ...[
        "--object-path",
        "/org/freedesktop/portal/desktop",
        "--method",
        "org.freedesktop.portal.Settings.Read",
      ],
      ...["org.freedesktop.appearance", "color-scheme"],
    ],
    dark: /uint32 1\b/,
  },
  darwin: { ask: ["defaults", "read", "-g", "AppleInterfaceStyle"], dark: /Dark/ },
  win32: {
    ask: [
      ...["reg", "query", "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize"],
      ...["/v", "AppsUseLightTheme"],
    ],
    dark: /0x0\b/,
  },
};

const PAGE_SCRIPT = `{
  const dark = matchMedia("(prefers-color-scheme: dark)");
  const tell = () => deskTheme(String(dark.matches));
  dark.addEventListener("change", tell);
  tell();
}`;

/** Asks the system once; from then on open pages say what the browser sees, and when it changes. */
export async function createTheme(pages: Pick<AppPages, "addPageScript" | "onPageMessage">): Promise<Theme> {
  const listeners = new Listeners();
  let prefersDark = await askSystem();
  pages.addPageScript(PAGE_SCRIPT);
  pages.onPageMessage("deskTheme", (_window, payload) => {
    const dark = payload === "true";
    if (dark === prefersDark) return;
    prefersDark = dark;
    listeners.emit();
  });
  return {
    get prefersDark() {
      return prefersDark;
    },
    onChanged(listener) {
      return listeners.subscribe(listener);
    },
  };
}

async function askSystem(): Promise<boolean> {
  const question = QUESTIONS[process.platform];
  if (!question) return false;
  const [program, ...args] = question.ask as [string, ...string[]];
  const answer = await runProgram(program, args).catch(() => undefined);
  return answer?.code === 0 && question.dark.test(answer.output);
}
