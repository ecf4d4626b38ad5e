import { createContext, use, useEffect, useLayoutEffect, useMemo, useState, type ReactNode } from "react";
import type { AppSettings } from "../../../src/shared/settings.ts";
import { api } from "../../api.ts";
import { useMediaQuery } from "./media-query.ts";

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

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [preference, setPreference] = useState<ThemePreference>("system");
  const systemIsDark = useMediaQuery("(prefers-color-scheme: dark)");
  const systemTheme = systemIsDark ? "dark" : "light";
  const resolved = preference === "system" ? systemTheme : preference;

  useEffect(() => {
    api.app.getSettings().then(
      (settings) => setPreference(settings.theme),
      () => {}, // the system's theme is a good one
    );
  }, []);

  useLayoutEffect(() => {
    document.documentElement.classList.toggle("dark", resolved === "dark");
  }, [resolved]);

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
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}
