import { createContext, use, useEffect, useLayoutEffect, useMemo, useState, type ReactNode } from "react";
import type { AppSettings } from "../../../../src/shared/app/settings.ts";
import { api } from "../../../api.ts";
import { useMediaQuery } from "../dom/media-query.ts";

export type ThemePreference = AppSettings["theme"];

export interface Theme {
  /** What the person chose. */
  preference: ThemePreference;
  /** What the page looks like. */
  resolved: "light" | "dark";
  /** Shows the theme at once and keeps it for later starts. */
  setPreference: (preference: ThemePreference) => void;
}

const ThemeContext = createContext<Theme>({
  preference: "system",
  resolved: "light",
  setPreference: () => {},
});

export const useTheme = () => use(ThemeContext);

/** How long the first drawing waits for the chosen theme at most. A busy computer takes some tenths of a second. */
const PATIENCE_MS = 1000;

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [chosen, setPreference] = useState<ThemePreference>();
  const preference = chosen ?? "system";
  const systemIsDark = useMediaQuery("(prefers-color-scheme: dark)");
  const systemTheme = systemIsDark ? "dark" : "light";
  const resolved = preference === "system" ? systemTheme : preference;

  useEffect(() => {
    const useSystem = () => setPreference((known) => known ?? "system");
    // Nobody who chose the dark theme wants a white flash at every start.
    const timer = setTimeout(useSystem, PATIENCE_MS);
    api.app.getSettings().then((settings) => setPreference(settings.theme), useSystem);
    const stop = api.app.onSettings((settings) => setPreference(settings.theme));
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, []);

  useLayoutEffect(() => {
    if (chosen) document.documentElement.classList.toggle("dark", resolved === "dark");
  }, [chosen, resolved]);

  const theme = useMemo<Theme>(
    () => ({
      preference,
      resolved,
      setPreference: (theme) => {
        setPreference(theme);
        api.app.updateSettings({ theme }).catch(() => {});
      },
    }),
    [preference, resolved],
  );
  return <ThemeContext value={theme}>{chosen && children}</ThemeContext>;
}
