import { useMemo, useSyncExternalStore } from "react";

/** Whether a media query holds, followed as it changes. */
export function useMediaQuery(query: string): boolean {
  const list = useMemo(() => matchMedia(query), [query]);
  return useSyncExternalStore(
    (changed) => {
      list.addEventListener("change", changed);
      return () => list.removeEventListener("change", changed);
    },
    () => list.matches,
  );
}

/** For movement that a script makes; what styles move follows the preference by itself. */
export const useReducedMotion = () => useMediaQuery("(prefers-reduced-motion: reduce)");

/** For colours that a script reads; styles take on the system's contrast theme by themselves. */
export const useContrastTheme = () => useMediaQuery("(forced-colors: active)");
